/*
 * Scenes of the model settings and the model picker, each pairing scripted host answers with the
 * clicks that lead to the view. Provider scenes are built by `providers`, which opens Settings
 * before any further steps; picker scenes start from the running app.
 */
import type { Page } from 'playwright-core'
import type { ProviderStatus } from '../../host/core/records/assistant-records.ts'
import { sampleProvider } from './sample-models.ts'
import type { Scene } from './scenes.ts'

const signedOut = { configured: false, effectiveAuthType: null }
/**
 * The explicit `undefined` matters: spread over the defaults of `sampleProvider`, it replaces the
 * sample version, which leaving the key out would not.
 */
const missing = { ...signedOut, installed: false, version: undefined }

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).click()

function providers(
  codex: Partial<ProviderStatus>,
  claude: Partial<ProviderStatus>,
  steps?: Scene['steps'],
): Scene {
  const status = { providers: [sampleProvider('openai', codex), sampleProvider('anthropic', claude)] }
  return {
    app: '/',
    answers: { authStatus: { value: status }, authLogin: 'never' },
    // The extra steps run after the click on Settings, so they can count on starting there.
    async steps(page) {
      await page.getByRole('button', { name: 'Settings', exact: true }).click()
      await steps?.(page)
    },
  }
}

export const modelScenes = {
  'model providers': providers({ effectiveAuthType: 'api_key' }, missing),
  'model providers in trouble': providers(
    { ...signedOut, blockedReason: 'The official engine is unavailable. Install it again.' },
    { ...missing, updating: 'Updating Claude Code…' },
  ),
  'model key form': providers({}, signedOut, (page) => button(page, 'Use an API key instead')),
  'model sign-in': providers({}, signedOut, async (page) => {
    // Anchored at both ends, since a plain string would also match longer names that contain
    // “Connect”.
    await button(page, /^Connect$/)
    // This function runs in the browser and can't see variables of the test process, so the flow
    // and the prompt are made inside it. All three events carry the same `flowId`.
    await page.evaluate(() => {
      const flow = { flowId: 'flow', provider: 'anthropic' }
      const prompt = { promptId: 'code', message: 'Paste the code here.', placeholder: 'Paste the code' }
      scriptedHost.send('onAuthLoginEvent', { ...flow, type: 'progress', message: 'Checking your account…' })
      scriptedHost.send('onAuthLoginEvent', { ...flow, type: 'auth', url: 'https://sign-in.example/' })
      scriptedHost.send('onAuthLoginEvent', { ...flow, type: 'manual-input', ...prompt })
    })
  }),
  'model picker': { app: '/', steps: (page) => button(page, /^Select model/) },
  'model thinking levels': {
    app: '/',
    async steps(page) {
      await button(page, /^Select model/)
      await button(page, /^Thinking/)
    },
  },
} satisfies Record<string, Scene>
