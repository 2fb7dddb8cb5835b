/*
 * Checks the catalog as it is built from the real presets file: its order, its lookups, its merged
 * tokens and the view for the page. Made-up data then shows how the builder refuses damage, and
 * the last test measures the contrast of text in the preset Themes. The tests share the catalog
 * that is built on import, so the first one changes what it was given and looks again.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  buildDesignPacks,
  designPackById,
  designPackCatalog,
  designPackCatalogView,
  themePreviewTokens,
} from './design-catalog.ts'
import type { DesignToken, TokenMap } from './design-tokens.ts'

test('the catalog gives eleven packs in order, each as a copy', () => {
  const packs = designPackCatalog()
  assert.deepEqual(
    packs.map((pack) => pack.id),
    [
      ...['base', 'mono', 'soft-pop', 'neo-brutalism', 'modern-minimal', 'violet-bloom'].map(
        (slug) => `theme.${slug}`,
      ),
      ...['primer', 'carbon', 'fluent', 'cloudscape', 'material'].map((family) => `system.${family}`),
    ],
  )
  // These edits must not reach the module's own list: the next calls still have to give eleven
  // packs and the label "Base".
  packs[0]!.label = 'Changed'
  packs.pop()
  assert.equal(designPackCatalog().length, 11)
  assert.equal(designPackById('').label, 'Base')
})

test('pack ids are judged before they are looked up', () => {
  // 63 letters after the dot pass the check of form and fail as unknown; one more letter fails the
  // check itself.
  const longest = `theme.${'a'.repeat(63)}`
  for (const [id, refusal] of [
    ['theme.Base', 'Invalid design pack ID'],
    ['theme.-a', 'Invalid design pack ID'],
    [`${longest}a`, 'Invalid design pack ID'],
    [longest, 'Unknown design pack'],
    ['system.unknown', 'Unknown design pack'],
  ] as const) {
    assert.throws(() => designPackById(id), { message: refusal })
  }
})

test('a dark side takes the style of its own light side', () => {
  const { tokens } = designPackById('theme.mono')
  assert.equal(tokens?.dark.radius, '0rem')
  assert.equal(tokens?.dark['font-sans'], 'Geist Mono, monospace')
  assert.equal(tokens?.dark['letter-spacing'], '0em')
  assert.equal(tokens?.dark.spacing, '0.25rem')
})

test('the view has tokens for Themes only', () => {
  for (const view of designPackCatalogView()) {
    // `in` looks for the key, so a known system must lack `tokens` altogether, not hold it as
    // null.
    assert.equal('tokens' in view, view.kind === 'theme')
    assert.equal(view.requiresFullMigration, view.kind === 'known-system')
    assert.ok(view.description.length < 80, view.id)
  }
})

test('a damaged presets file stops the catalog', () => {
  const source = { repository: 'r', license: 'l' }
  const side = { light: {}, dark: {} }
  // An empty `presets` passes as a record and fails once `mono`, the first preset, is looked up. A
  // radius of 0 fails because token values must be text.
  for (const [data, refusal] of [
    [[], 'Invalid design catalog data'],
    [{ presets: {}, source: [] }, 'Invalid design catalog data'],
    [{ presets: {}, source: { repository: 'r' } }, 'Invalid design preset source'],
    [{ presets: {}, source }, 'Invalid design catalog data'],
    [{ presets: { mono: { styles: { light: {} } } }, source }, 'Invalid design catalog data'],
    [{ presets: { mono: { styles: { ...side, light: { radius: 0 } } } }, source }, 'Invalid design token'],
  ] as const) {
    assert.throws(() => buildDesignPacks(data), { message: refusal })
  }
  assert.throws(() => themePreviewTokens({}), { message: 'Missing reviewed design token: background' })
})

test('every text of the preset Themes is legible on what it stands on', () => {
  const pairs: [DesignToken, DesignToken[]][] = [
    ['foreground', ['background']],
    ['muted-foreground', ['background', 'card', 'muted']],
    ['destructive', ['background', 'card']],
    ...(
      [
        'card',
        'popover',
        'primary',
        'secondary',
        'accent',
        'destructive',
        'sidebar-primary',
        'sidebar-accent',
      ] as const
    ).map((surface): [DesignToken, DesignToken[]] => [`${surface}-foreground`, [surface]]),
    ['sidebar-foreground', ['sidebar']],
  ]
  // Gathers each faint pair instead of stopping at the first, so one run names them all.
  const faint: string[] = []
  for (const pack of designPackCatalog()) {
    if (pack.kind !== 'theme' || pack.id === 'theme.base') continue
    for (const side of ['light', 'dark'] as const) {
      for (const [text, surfaces] of pairs) {
        for (const surface of surfaces) {
          const ratio = contrast(pack.tokens[side], text, surface)
          // 4.5 is the WCAG AA minimum for normal text. The comparison uses the unrounded ratio,
          // so 4.496 fails although it prints as 4.50.
          if (ratio < 4.5) faint.push(`${pack.id} ${side}: ${text} on ${surface} is ${ratio.toFixed(2)}`)
        }
      }
    }
  }
  assert.deepEqual(faint, [])
})

function contrast(tokens: TokenMap, text: DesignToken, surface: DesignToken): number {
  // Sorting puts the darker colour first, so the order of text and surface does not matter. Black
  // on white gives (1 + 0.05) / (0 + 0.05) = 21.
  const [dark = 0, light = 0] = [luminance(tokens[text]), luminance(tokens[surface])].sort((a, b) => a - b)
  return (light + 0.05) / (dark + 0.05)
}

function luminance(color = ''): number {
  // A missing token arrives as '' and fails here. Without this check it would give NaN, and `NaN <
  // 4.5` is false, so the pair would pass unseen.
  assert.match(color, /^#[0-9a-f]{6}$/)
  const [red = 0, green = 0, blue = 0] = [1, 3, 5].map((at) => {
    // Turns an sRGB channel into linear light, as WCAG defines it: `#ff0000` gives 1, 0, 0 and so
    // a luminance of 0.2126.
    const channel = Number.parseInt(color.slice(at, at + 2), 16) / 255
    return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4
  })
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}
