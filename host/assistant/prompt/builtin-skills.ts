/*
 * Brings the skills that ship with the application into the person's skills folder. Each skill is
 * first gathered in memory as a map from relative file names to contents, either read from the
 * design packs or generated by `buildDocsSkill`. `replaceSkill` then compares that map with the
 * folder on disk, and deletes and rewrites the folder when they differ in any file. The design
 * packs come first and the documentation second, and a failure in either rejects the whole
 * installation.
 */
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join, relative } from 'node:path'
import { buildDocsSkill, DOCS_SKILL } from './docs-skill.ts'

/**
 * Names are relative to the skill's folder. Copied files are buffers, and generated ones are
 * strings that are written as UTF-8.
 */
type SkillFiles = ReadonlyMap<string, string | Buffer>

/**
 * Walks all levels below the folder and keys each regular file by its path relative to it. Folders
 * and symbolic links are not regular files here, so they are left out. A missing folder rejects.
 */
async function readSkillTree(folder: string): Promise<ReadonlyMap<string, Buffer>> {
  const files = new Map<string, Buffer>()
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name)
    if (entry.isFile()) files.set(relative(folder, path), await readFile(path))
  }
  return files
}

/**
 * Equal counts together with a match for each wanted name leave no room for an extra file, so a
 * leftover from an earlier release makes this false.
 */
async function holdsExactly(folder: string, files: SkillFiles): Promise<boolean> {
  // A folder that is missing or unreadable becomes null. Its size is then undefined, which equals
  // no count, not even 0, so the skill gets written.
  const present = await readSkillTree(folder).catch(() => null)
  return (
    present?.size === files.size &&
    [...files].every(([name, content]) => present.get(name)?.equals(Buffer.from(content)))
  )
}

async function replaceSkill(folder: string, files: SkillFiles): Promise<void> {
  // This happens while the application starts, and writing takes several times as long as reading.
  if (await holdsExactly(folder, files)) return
  // Deleting the whole folder first removes files that the skill no longer contains; writing over
  // them would leave those behind. `force` lets this pass when the folder does not exist yet.
  await rm(folder, { recursive: true, force: true })
  await Promise.all(
    [...files].map(async ([name, content]) => {
      const path = join(folder, name)
      // Files are written in parallel, so several may ask for the same parent. With `recursive`, a
      // folder that already exists is no error. The modes keep folders and files to the owner's
      // account.
      await mkdir(dirname(path), { recursive: true, mode: 0o700 })
      await writeFile(path, content, { mode: 0o600 })
    }),
  )
}

async function installDesignPackSkills(skillsDir: string, installationDir: string): Promise<void> {
  const shipped = join(installationDir, 'design-packs', 'skills')
  const entries = await readdir(shipped, { withFileTypes: true })
  // Loose files and folders without the prefix are not installed. The folder's name is also its
  // name in `skillsDir`, so a folder there with the same name is replaced.
  const skills = entries.filter((entry) => entry.isDirectory() && entry.name.startsWith('quorlin-'))
  await Promise.all(
    skills.map(async ({ name }) =>
      replaceSkill(join(skillsDir, name), await readSkillTree(join(shipped, name))),
    ),
  )
}

async function writeDocsSkill(skillsDir: string, installationDir: string): Promise<void> {
  // The skill is built completely before `replaceSkill` starts, so documentation that fails its
  // checks leaves the installed copy as it was.
  await replaceSkill(join(skillsDir, DOCS_SKILL), await buildDocsSkill(installationDir))
}

/** Replaces the skills that the application ships. Other folders in `skillsDir` are the person's, and stay. */
export async function installBuiltinSkills(skillsDir: string, installationDir: string): Promise<void> {
  await installDesignPackSkills(skillsDir, installationDir)
  await writeDocsSkill(skillsDir, installationDir)
}
