/*
 * Holds the facts about the component libraries that an app can be moved to, with packages and
 * licences in one table and preview colours in another. A family name links the two. The migration
 * checks build their list of native UI packages from the first table when they load, so an edit
 * here also changes what counts as a foreign package there. The previews are put together by
 * `sides` during loading, which works because a function declaration can be called above the place
 * where it stands.
 */
import type { Sides, TokenMap } from './design-tokens.ts'

/**
 * A new member makes the compiler ask for a preview, since KNOWN_SYSTEM_PREVIEWS is a Record over
 * this whole union. Nothing asks for an entry in KNOWN_SYSTEMS, which is a plain array, so that
 * one has to be remembered.
 */
export type SystemFamily = 'primer' | 'carbon' | 'fluent' | 'cloudscape' | 'material'

export interface KnownSystem {
  /**
   * Also the key of the system's preview. The array type does not keep two entries from having the
   * same family, so it has to be kept unique by hand.
   */
  family: SystemFamily
  label: string
  description: string
  /** The npm packages that are the system, in the versions that its starter was reviewed with. */
  dependencies: Record<string, string>
  /**
   * For packages that are needed to build and not to run, such as sass for Carbon. It is left out
   * where there are none, so readers must allow for undefined. The migration checks compare
   * `dependencies` alone and do not report a package that is missing from here.
   */
  devDependencies?: Record<string, string>
  license: string
  documentation: string
  trademarkOwner: string
}

export const KNOWN_SYSTEMS: readonly KnownSystem[] = [
  {
    family: 'primer',
    label: 'Primer',
    description: 'Familiar, focused interfaces with crisp borders and clear status colour.',
    dependencies: { '@primer/react': '38.35.1' },
    license: 'MIT',
    documentation: 'https://primer.style',
    trademarkOwner: 'GitHub',
  },
  {
    family: 'carbon',
    label: 'Carbon',
    description: 'Structured, high-contrast layouts for dense business workflows.',
    dependencies: { '@carbon/react': '1.113.0' },
    devDependencies: { sass: '1.93.2' },
    license: 'Apache-2.0',
    documentation: 'https://carbondesignsystem.com',
    trademarkOwner: 'IBM',
  },
  {
    family: 'fluent',
    label: 'Fluent UI',
    description: 'Polished, approachable surfaces with calm blue emphasis.',
    dependencies: { '@fluentui/react-components': '9.74.5' },
    license: 'MIT',
    documentation: 'https://fluent2.microsoft.design',
    trademarkOwner: 'Microsoft',
  },
  {
    family: 'cloudscape',
    label: 'Cloudscape',
    description: 'Information-rich layouts with strong navigation and hierarchy.',
    dependencies: {
      '@cloudscape-design/components': '3.0.1342',
      '@cloudscape-design/global-styles': '1.0.65',
    },
    license: 'Apache-2.0',
    documentation: 'https://cloudscape.design',
    trademarkOwner: 'Amazon Web Services',
  },
  {
    family: 'material',
    label: 'Material 3',
    description: 'Expressive rounded surfaces, layered colour and prominent actions.',
    dependencies: { '@material/web': '2.5.0' },
    license: 'Apache-2.0',
    documentation: 'https://m3.material.io',
    trademarkOwner: 'Google',
  },
]

/** What the chooser draws a known system with: the colours that its own packages publish. */
export const KNOWN_SYSTEM_PREVIEWS: Record<SystemFamily, Sides> = {
  primer: sides(
    {
      radius: '6px',
      'font-sans': "-apple-system, BlinkMacSystemFont, 'Segoe UI', sans-serif",
      spacing: '0.23rem',
    },
    {
      background: '#ffffff',
      foreground: '#1f2328',
      card: '#ffffff',
      'card-foreground': '#1f2328',
      primary: '#1f883d',
      'primary-foreground': '#ffffff',
      secondary: '#f6f8fa',
      muted: '#f6f8fa',
      'muted-foreground': '#59636e',
      accent: '#ddf4ff',
      border: '#d1d9e0',
      'shadow-opacity': '0.10',
      'shadow-blur': '3px',
    },
    {
      background: '#0d1117',
      foreground: '#f0f6fc',
      card: '#151b23',
      'card-foreground': '#f0f6fc',
      primary: '#3fb950',
      'primary-foreground': '#0d1117',
      secondary: '#212830',
      muted: '#151b23',
      'muted-foreground': '#9198a1',
      accent: '#111d2e',
      border: '#3d444d',
      'shadow-opacity': '0.30',
      'shadow-blur': '4px',
    },
  ),
  carbon: sides(
    {
      radius: '0px',
      'font-sans': "'IBM Plex Sans', Arial, sans-serif",
      'shadow-opacity': '0',
      'shadow-blur': '0',
      spacing: '0.2rem',
    },
    {
      background: '#ffffff',
      foreground: '#161616',
      card: '#f4f4f4',
      'card-foreground': '#161616',
      primary: '#0f62fe',
      'primary-foreground': '#ffffff',
      secondary: '#e0e0e0',
      muted: '#f4f4f4',
      'muted-foreground': '#525252',
      accent: '#d0e2ff',
      border: '#e0e0e0',
    },
    {
      background: '#161616',
      foreground: '#f4f4f4',
      card: '#262626',
      'card-foreground': '#f4f4f4',
      primary: '#4589ff',
      'primary-foreground': '#161616',
      secondary: '#393939',
      muted: '#262626',
      'muted-foreground': '#c6c6c6',
      accent: '#001d6c',
      border: '#393939',
    },
  ),
  fluent: sides(
    { radius: '6px', 'font-sans': "'Segoe UI', sans-serif", spacing: '0.25rem' },
    {
      background: '#fafafa',
      foreground: '#242424',
      card: '#ffffff',
      'card-foreground': '#242424',
      primary: '#0f6cbd',
      'primary-foreground': '#ffffff',
      secondary: '#f5f5f5',
      muted: '#f0f0f0',
      'muted-foreground': '#616161',
      accent: '#ebf3fc',
      border: '#d1d1d1',
      'shadow-opacity': '0.12',
      'shadow-blur': '8px',
    },
    {
      background: '#1f1f1f',
      foreground: '#ffffff',
      card: '#292929',
      'card-foreground': '#ffffff',
      primary: '#479ef5',
      'primary-foreground': '#141414',
      secondary: '#333333',
      muted: '#141414',
      'muted-foreground': '#adadad',
      accent: '#082338',
      border: '#666666',
      'shadow-opacity': '0.28',
      'shadow-blur': '10px',
    },
  ),
  cloudscape: sides(
    { radius: '8px', 'font-sans': "'Open Sans', Arial, sans-serif", spacing: '0.22rem' },
    {
      background: '#ffffff',
      foreground: '#0f141a',
      card: '#ffffff',
      'card-foreground': '#0f141a',
      primary: '#0972d3',
      'primary-foreground': '#ffffff',
      secondary: '#f3f3f7',
      muted: '#f6f6f9',
      'muted-foreground': '#656871',
      accent: '#f0fbff',
      border: '#c6c6cd',
      'shadow-opacity': '0.12',
      'shadow-blur': '8px',
    },
    {
      background: '#161d26',
      foreground: '#ebebf0',
      card: '#161d26',
      'card-foreground': '#ebebf0',
      primary: '#539fe5',
      'primary-foreground': '#0f141a',
      secondary: '#131920',
      muted: '#1b232d',
      'muted-foreground': '#a4a4ad',
      accent: '#001129',
      border: '#424650',
      'shadow-opacity': '0.30',
      'shadow-blur': '10px',
    },
  ),
  material: sides(
    { radius: '20px', 'font-sans': 'Roboto, Arial, sans-serif', spacing: '0.28rem' },
    {
      background: '#fef7ff',
      foreground: '#1d1b20',
      card: '#f3edf7',
      'card-foreground': '#1d1b20',
      primary: '#6750a4',
      'primary-foreground': '#ffffff',
      secondary: '#e8def8',
      muted: '#ece6f0',
      'muted-foreground': '#49454f',
      accent: '#eaddff',
      border: '#cac4d0',
      'shadow-opacity': '0.16',
      'shadow-blur': '10px',
    },
    {
      background: '#141218',
      foreground: '#e6e0e9',
      card: '#211f26',
      'card-foreground': '#e6e0e9',
      primary: '#d0bcff',
      'primary-foreground': '#381e72',
      secondary: '#4a4458',
      muted: '#2b2930',
      'muted-foreground': '#cac4d0',
      accent: '#4f378b',
      border: '#49454f',
      'shadow-opacity': '0.32',
      'shadow-blur': '12px',
    },
  ),
}

/**
 * Builds the light and dark token maps of one system. `both` is spread last, so a shared value
 * wins over one of the same name in `light` or `dark`. A token that differs between the sides must
 * therefore stay out of `both`: Primer gives its shadow-opacity per side, 0.10 and 0.30, while
 * Carbon has 0 for the two and shares it.
 */
function sides(both: TokenMap, light: TokenMap, dark: TokenMap): Sides {
  // Each side comes out complete whichever way the tokens are split: Carbon has 11 of its own and
  // 5 shared, Primer 13 and 3, which makes 16 in both cases. The two results are separate objects,
  // so a change to one side leaves the other alone.
  return { light: { ...light, ...both }, dark: { ...dark, ...both } }
}
