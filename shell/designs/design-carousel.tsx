/*
 * Shows design packs as a strip of slides with one selected, and reports a new choice through
 * `onSelect`. The parent owns the selection: clicks, arrow buttons, keys and the end of a scroll
 * all go through `select`, and the new `selectedId` then comes back as a prop. An effect answers
 * by scrolling that slide to the middle. The scroll's end leads back to `select`, which ignores
 * the slide already selected, and so the circle closes.
 */
import { ChevronLeft, ChevronRight } from 'lucide-react'
import { useEffect, useRef } from 'react'
import type { DesignPackView } from '../../host/core/records/design-records.ts'
import { Button } from '../controls/button.tsx'
import { classes } from '../controls/classes.ts'
import { nearestSlide, slideAfterKey } from './carousel.ts'
import { DesignPackPreview } from './design-pictures.tsx'
import { carouselTexts, designTexts } from './texts.ts'

interface CarouselProps {
  packs: DesignPackView[]
  selectedId: string
  onSelect(id: string): void
}

const slidesOf = (strip: HTMLElement) => [...strip.querySelectorAll('button')]
/**
 * The strip's `relative` class makes it the offset parent, so this is measured in the strip's own
 * scroll coordinates.
 */
const centreOf = (slide: HTMLElement) => slide.offsetLeft + slide.offsetWidth / 2

function centreSlide(strip: HTMLElement, index: number, behavior: ScrollBehavior) {
  const slide = slidesOf(strip)[index]
  // A slide at 412 that is 400 wide has its centre at 612; in a strip 600 wide that means
  // scrolling to 312. The browser limits the target at both ends of the strip.
  if (slide) strip.scrollTo({ left: centreOf(slide) - strip.clientWidth / 2, behavior })
}

export function DesignCarousel({ packs, selectedId, onSelect }: CarouselProps) {
  const strip = useRef<HTMLDivElement>(null)
  const placed = useRef(false)
  const count = packs.length
  // An id that is not among the packs gives -1, which becomes 0: the first slide then shows as
  // selected, without a call to `onSelect`.
  const selected = Math.max(
    0,
    packs.findIndex((pack) => pack.id === selectedId),
  )

  useEffect(() => {
    const element = strip.current
    if (!element || count === 0) return
    // The first placement jumps, so that opening the carousel doesn't begin with a ride along the
    // strip. Later moves glide, unless the person has asked for reduced motion.
    const still = !placed.current || matchMedia('(prefers-reduced-motion: reduce)').matches
    centreSlide(element, selected, still ? 'instant' : 'smooth')
    placed.current = true
    // A new width moves the centres, so the slide is centred again. The observer's opening report
    // is skipped, since its instant scroll would cut short the smooth one just begun.
    const sizes = new ResizeObserver(skipFirst(() => centreSlide(element, selected, 'instant')))
    sizes.observe(element)
    // The callback holds the index of its own run; left connected, it would pull the strip back to
    // an earlier slide.
    return () => sizes.disconnect()
  }, [selected, count])

  if (count === 0) return <p className="py-8 text-center text-soft">{designTexts.none}</p>

  const select = (index: number) => {
    // Keeps a scroll that ends on the selected slide from reporting it as a new choice.
    if (index !== selected) onSelect(packs[index]!.id)
  }
  const pack = packs[selected]!

  return (
    <section
      aria-label={carouselTexts.label}
      aria-roledescription="carousel"
      onKeyDown={(event) => {
        const next = slideAfterKey(event.key, selected, count)
        // Other keys, and arrows at either end, keep what the browser does with them.
        if (next === selected) return
        event.preventDefault()
        select(next)
        // The focus follows the selection, because only the selected slide can be reached with
        // Tab. `preventScroll` leaves the movement to the effect.
        slidesOf(strip.current!)[next]?.focus({ preventScroll: true })
      }}
    >
      <div className="@container">
        <div
          ref={strip}
          onScrollEnd={() => {
            const { scrollLeft, clientWidth } = strip.current!
            // The middle of the visible part decides: scrolled to 312 in a strip 600 wide, it is
            // 612, and the slide with the nearest centre is chosen. This is how a swipe selects.
            select(nearestSlide(slidesOf(strip.current!).map(centreOf), scrollLeft + clientWidth / 2))
          }}
          className="carousel relative flex snap-x snap-mandatory gap-3 overflow-x-auto py-1"
        >
          {packs.map((each, index) => (
            <button
              key={each.id}
              type="button"
              aria-label={carouselTexts.slide(each.label, index + 1, count)}
              aria-pressed={index === selected}
              tabIndex={index === selected ? 0 : -1}
              onClick={() => select(index)}
              className={classes(
                'carousel-slide aspect-video shrink-0 snap-center overflow-hidden rounded-xl border border-line transition-opacity',
                index !== selected && 'opacity-50 hover:opacity-80',
              )}
            >
              <DesignPackPreview pack={each} />
            </button>
          ))}
        </div>
      </div>
      <div className="mt-3 flex items-center gap-3 short:mt-2">
        <Button
          variant="outline"
          size="icon-sm"
          aria-label={carouselTexts.previous}
          disabled={selected === 0}
          onClick={() => select(selected - 1)}
        >
          <ChevronLeft size={16} aria-hidden />
        </Button>
        <div aria-live="polite" className="min-w-0 flex-1 text-center">
          <p className="font-medium">
            {pack.label}{' '}
            <span className="ml-2 font-normal text-soft tabular-nums">
              {selected + 1} / {count}
            </span>
          </p>
          <p className="line-clamp-2 h-10 text-soft text-balance">{pack.description}</p>
        </div>
        <Button
          variant="outline"
          size="icon-sm"
          aria-label={carouselTexts.next}
          disabled={selected === count - 1}
          onClick={() => select(selected + 1)}
        >
          <ChevronRight size={16} aria-hidden />
        </Button>
      </div>
    </section>
  )
}

/** An observer reports once as soon as it starts, before anything has changed. */
function skipFirst(act: () => void): () => void {
  // Belongs to one returned function, so each new observer has its own first report skipped.
  let first = true
  return () => {
    if (!first) act()
    first = false
  }
}
