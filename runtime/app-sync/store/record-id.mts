import { randomUUID } from 'node:crypto'

let lastMs = 0
let count = 0

/** A UUID that sorts after all that this program drew before: lists keep the order in which records were made. */
export function newRecordId(): string {
  const now = Date.now()
  if (now > lastMs) {
    lastMs = now
    count = 0
  } else if (++count > 0xfff) {
    lastMs += 1
    count = 0
  }
  const time = lastMs.toString(16).padStart(12, '0')
  return `${time.slice(0, 8)}-${time.slice(8)}-7${count.toString(16).padStart(3, '0')}-${randomUUID().slice(19)}`
}
