/*
 * Runs the checks side by side, prints each one's findings under its name, and exits with 1 if one
 * found something.
 */
import { checks } from './checks/checks.ts'

await Promise.all(
  Object.entries(checks).map(async ([name, check]) => {
    const findings = await check()
    console.log([`${findings.length === 0 ? '✔' : '✖'} ${name}`, ...findings].join('\n'))
    if (findings.length > 0) process.exitCode = 1
  }),
)
