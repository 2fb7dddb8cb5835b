/*
 * Turns a sandbox's name into its folder and reads the record there. The name is checked on the
 * way, so it can't lead out of the home.
 */
import { join } from 'node:path'
import type { Labels } from '../sandbox.ts'
import type { GuestAccount } from './commands.ts'
import { checkedName, homeFolder, readRecord } from './home.ts'
import type { StoredImage } from './images.ts'
import { SandboxError } from './sandbox-error.ts'

/** What stays of a sandbox when its guest has ended, beside the changes to its system. */
export interface StoredSandbox {
  labels: Labels
  image: StoredImage
  account: GuestAccount
}

export const SANDBOX_RECORD = 'sandbox.json'

export function sandboxFolder(name: string): string {
  return join(homeFolder('sandboxes'), checkedName(name))
}

export async function storedSandbox(name: string): Promise<StoredSandbox> {
  const stored = await readRecord<StoredSandbox>(join(sandboxFolder(name), SANDBOX_RECORD))
  // A folder alone is not enough: a start that was cut off can leave one without a record.
  if (!stored) throw new SandboxError(`There is no sandbox ${name}`, 'sandboxNotFound')
  return stored
}
