/*
 * Builds the tool through which the agent reads a skill's files, with the skills directory and the
 * list of skills fixed at creation.
 */
import { z } from 'zod'
import { errorMessage } from '../../core/coded-error.ts'
import { readSkillResource } from '../prompt/skill-files.ts'
import type { SkillInfo } from '../prompt/skill-scan.ts'
import { defineTool, errorToolResult, type NamedTool, plainTextResult } from './guest-tool.ts'

const skillReadArgsSchema = z.object({ skill: z.string(), path: z.string().optional() })

export function createSkillReadTool(
  skillsDir: string,
  skills: readonly SkillInfo[],
): NamedTool<'skill_read'> {
  return defineTool({
    name: 'skill_read',
    description:
      'Read instructions or references from a reviewed Quorlin skill. This cannot read generated app or general host paths.',
    schema: skillReadArgsSchema,
    // Both outcomes end in a result: a rejected read becomes an error that carries its message, so
    // the agent can read why.
    execute: (_id, { skill, path }) =>
      readSkillResource(skillsDir, skills, skill, path).then(
        ({ content }) => plainTextResult(content),
        (error) => errorToolResult(`skill_read denied: ${errorMessage(error)}`),
      ),
  })
}
