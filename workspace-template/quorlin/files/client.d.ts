/** For pages: files of up to 100 MB that records refer to. The bytes never go into a record. */

/** What a record keeps of a file. Save it as it is, as the value of a field. */
export interface FileReference {
  kind: 'quorlin:file'
  hash: string
  bytes: number
  name: string
  mediaType: string
}

/** Stores a file that the person chose. `onProgress` is told the part that is done, from 0 to 1. */
export function uploadFile(
  file: File,
  options?: { onProgress?: (part: number) => void; signal?: AbortSignal },
): Promise<FileReference>

/** The address of the bytes, for `src` and `href`. A record holds it only together with the reference. */
export function fileUrl(file: FileReference): string

/** Lets the person save a copy outside of the app. It is refused for a file that no record refers to. */
export function saveCopy(file: FileReference): void

/** False while the bytes are still on another device. */
export function useFileReady(file: FileReference): boolean
