/*
 * Draws the mark of a known provider from the path in its raw SVG text, and a robot icon for other
 * ids. The paths are read once, when the module loads.
 */
import claudeSvg from '@lobehub/icons-static-svg/icons/claude.svg?raw'
import openaiSvg from '@lobehub/icons-static-svg/icons/openai.svg?raw'
import { Bot } from 'lucide-react'
import type { ProviderStatus } from '../../host/core/records/assistant-records.ts'
import { isProvider } from './provider-wording.ts'

/**
 * The space before `d=` keeps attributes such as `id=` from matching. Only the first path is
 * taken, and without one the mark stays blank.
 */
const pathOf = (svg: string) => / d="([^"]+)"/.exec(svg)?.[1]

const PROVIDER_BRAND_MARKS: Record<ProviderStatus['id'], { d: string | undefined; fill: string }> = {
  openai: { d: pathOf(openaiSvg), fill: 'currentColor' },
  anthropic: { d: pathOf(claudeSvg), fill: '#D97757' },
}

export function ProviderIcon({ provider, size = 20 }: { provider: string; size?: number }) {
  if (!isProvider(provider)) return <Bot size={size} aria-hidden className="shrink-0" />
  return (
    <svg
      aria-hidden="true"
      focusable="false"
      data-provider-icon={provider}
      viewBox="0 0 24 24"
      width={size}
      height={size}
      className="shrink-0"
    >
      <path fillRule="evenodd" {...PROVIDER_BRAND_MARKS[provider]} />
    </svg>
  )
}
