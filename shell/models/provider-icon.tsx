import claudeSvg from '@lobehub/icons-static-svg/icons/claude.svg?raw'
import openaiSvg from '@lobehub/icons-static-svg/icons/openai.svg?raw'
import { Bot } from 'lucide-react'

const pathOf = (svg: string) => / d="([^"]+)"/.exec(svg)?.[1]

const PROVIDER_BRAND_MARKS = new Map([
  ['openai', { d: pathOf(openaiSvg), fill: 'currentColor' }],
  ['anthropic', { d: pathOf(claudeSvg), fill: '#D97757' }],
])

export function ProviderIcon({ provider, size = 20 }: { provider: string; size?: number }) {
  const mark = PROVIDER_BRAND_MARKS.get(provider)
  if (!mark) return <Bot size={size} aria-hidden className="shrink-0" />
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
      <path fillRule="evenodd" {...mark} />
    </svg>
  )
}
