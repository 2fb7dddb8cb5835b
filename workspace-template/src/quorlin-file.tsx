import type { CSSProperties } from 'react'
import { type FileReference, fileUrl, saveCopy, useFileReady } from '../quorlin/files/client.js'

const UNITS = ['bytes', 'KB', 'MB']

function sizeText(bytes: number): string {
  const unit = bytes < 1000 ? 0 : bytes < 1_000_000 ? 1 : 2
  return `${(bytes / 1000 ** unit).toLocaleString(undefined, { maximumFractionDigits: unit ? 1 : 0 })} ${UNITS[unit]}`
}

// A link by its look, in every design system. A class of the app's own replaces it.
const LINK: CSSProperties = {
  padding: 0,
  border: 0,
  background: 'none',
  color: 'inherit',
  font: 'inherit',
  textAlign: 'start',
  textDecoration: 'underline',
  overflowWrap: 'anywhere',
  cursor: 'pointer',
}

/** Shows a file of the app: a picture, a film or a sound as such, any other as its name with a way to save it. */
export function QuorlinFile({
  file,
  alt = file.name,
  className,
  style,
}: {
  file: FileReference
  /** What a picture shows, for those who can't see it. */
  alt?: string
  className?: string
  style?: CSSProperties
}) {
  const isReady = useFileReady(file)
  const look = { className, style: { maxWidth: '100%', ...style } }
  if (!isReady) {
    return (
      <span role="status" {...look}>
        {file.name} is still on another device and comes when that is online.
      </span>
    )
  }
  const kind = file.mediaType.split('/')[0]
  if (kind === 'image') return <img src={fileUrl(file)} alt={alt} {...look} />
  if (kind === 'video') return <video src={fileUrl(file)} aria-label={alt} controls {...look} />
  if (kind === 'audio') return <audio src={fileUrl(file)} aria-label={alt} controls {...look} />
  return (
    <button
      type="button"
      title="Save a copy"
      onClick={() => saveCopy(file)}
      className={className}
      style={{ ...(className ? {} : LINK), maxWidth: '100%', ...style }}
    >
      {file.name} ({sizeText(file.bytes)})
    </button>
  )
}
