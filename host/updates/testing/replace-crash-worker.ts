import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { replaceAppImage } from '../installers/app-image.ts'
import { actAsOrdinaryUser, hashOf } from './sample-release.ts'

/** Replaces an image again and again until it is killed. Each release is a megabyte of one letter. */

const folder = process.argv[2]!
actAsOrdinaryUser()
const releases = ['a', 'b'].map((letter) => {
  const content = Buffer.alloc(1024 * 1024, letter)
  writeFileSync(join(folder, letter), content)
  return { file: join(folder, letter), expected: hashOf(content) }
})
writeFileSync(join(folder, 'image'), Buffer.alloc(1024 * 1024, 'z'))
for (;;) {
  for (const { file, expected } of releases) await replaceAppImage(join(folder, 'image'), file, expected)
  process.stdout.write('replaced\n')
}
