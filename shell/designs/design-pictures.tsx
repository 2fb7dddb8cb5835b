/*
 * Draws a pack for the chooser: a bundled picture for a known theme, otherwise a logo tile. The
 * logo is a coloured letter for a known system and a neutral two-tone mark for the rest, so a pack
 * with an unknown key still gets an image.
 */
import type { DesignPackView } from '../../host/core/records/design-records.ts'
import base from './pictures/base.webp'
import modernMinimal from './pictures/modern-minimal.webp'
import mono from './pictures/mono.webp'
import neoBrutalism from './pictures/neo-brutalism.webp'
import softPop from './pictures/soft-pop.webp'
import violetBloom from './pictures/violet-bloom.webp'

/**
 * The keys have to equal the previewKey values of the packs, since a key without an entry simply
 * leads to the logo tile.
 */
const themePictures: Record<string, string> = {
  base,
  mono,
  'soft-pop': softPop,
  'neo-brutalism': neoBrutalism,
  'modern-minimal': modernMinimal,
  'violet-bloom': violetBloom,
}

/** The marks of the known systems are their owners': each stands here as its letter in its own colour. */
const systemMarks: Record<string, { letter: string; colour: string }> = {
  primer: { letter: 'P', colour: '#1f883d' },
  carbon: { letter: 'C', colour: '#0f62fe' },
  fluent: { letter: 'F', colour: '#0f6cbd' },
  cloudscape: { letter: 'C', colour: '#0972d3' },
  material: { letter: 'M', colour: '#6750a4' },
}

export function DesignPackLogo({ pack }: { pack: DesignPackView }) {
  // Undefined for a logo key that is not in the table, which selects the neutral mark below.
  const mark = systemMarks[pack.presentation.logoKey ?? '']
  return (
    <svg viewBox="0 0 36 36" className="size-9" aria-hidden>
      {mark ? (
        <>
          <rect width="36" height="36" rx="8" fill={mark.colour} />
          <text x="18" y="25" fill="#ffffff" fontSize="20" fontWeight="650" textAnchor="middle">
            {mark.letter}
          </text>
        </>
      ) : (
        <>
          <rect width="36" height="36" rx="8" fill="#e6e4de" />
          <path d="M0 8a8 8 0 0 1 8-8h10v36H8a8 8 0 0 1-8-8z" fill="#171719" />
        </>
      )}
    </svg>
  )
}

export function DesignPackPreview({ pack }: { pack: DesignPackView }) {
  // Only themes look up a picture. A theme with the key 'soft-pop' gets that image, but a pack of
  // another kind with the same key gets false here and so its logo.
  const picture = pack.kind === 'theme' && themePictures[pack.presentation.previewKey ?? '']
  if (picture) return <img src={picture} alt="" draggable={false} className="size-full object-cover" />
  return (
    <span className="grid size-full place-items-center bg-canvas">
      <span className="grid size-16 place-items-center rounded-2xl bg-white shadow-lift">
        <DesignPackLogo pack={pack} />
      </span>
    </span>
  )
}
