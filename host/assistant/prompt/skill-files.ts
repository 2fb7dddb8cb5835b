import { lstat, readFile, realpath } from 'node:fs/promises'
import { isAbsolute, relative, resolve, sep } from 'node:path'
import { CodedError, errorCode } from '../../core/coded-error.ts'
import { isInside } from '../../core/files/is-inside.ts'
import type { SkillInfo } from './skill-scan.ts'

export const SKILL_MAX_BYTES = 65_536

export interface SkillResource {
  skill: string
  /** Relative to the skill's folder, with forward slashes. */
  path: string
  content: string
  bytes: number
}

export function invalidSkill(message: string): CodedError {
  return new CodedError('INVALID_FILE', message)
}

/** Where a file of a skill really lies, and its size. A link could bring any file of the person's to the model. */
export async function realSkillFile(
  skillsDir: string,
  path: string,
): Promise<{ path: string; size: number }> {
  const status = await lstat(path)
  if (!status.isFile() || status.nlink !== 1)
    throw invalidSkill('Skill resources must be regular, non-linked files')
  const realPath = await realpath(path)
  if (!isInside(realPath, await realpath(skillsDir))) {
    throw invalidSkill('Skill resource escaped the approved root')
  }
  return { path: realPath, size: status.size }
}

export async function readSkillResource(
  skillsDir: string,
  skills: readonly SkillInfo[],
  name: string,
  path = '',
): Promise<SkillResource> {
  const skill = skills.find((known) => known.name === name)
  if (!skill) throw invalidSkill('Unknown approved skill')
  if (isAbsolute(path) || path.includes('\0')) throw invalidSkill('Skill resource path must be relative')
  // A skill that is a single file has another name than SKILL.md.
  const wanted = path === '' ? skill.filePath : resolve(skill.baseDir, path)
  if (!isInside(wanted, skill.baseDir)) throw invalidSkill('Skill resource traversal denied')
  const shownPath = relative(skill.baseDir, wanted).replaceAll(sep, '/')
  try {
    const file = await realSkillFile(skillsDir, wanted)
    if (file.size > SKILL_MAX_BYTES)
      throw invalidSkill(`Skill resource is larger than ${SKILL_MAX_BYTES} bytes`)
    return { skill: name, path: shownPath, content: await readFile(file.path, 'utf8'), bytes: file.size }
  } catch (error) {
    if (error instanceof CodedError) throw error
    // The system's own message names the host's folders, and this one goes to the model.
    throw invalidSkill(`Skill resource could not be read (${errorCode(error)}): ${shownPath}`)
  }
}
