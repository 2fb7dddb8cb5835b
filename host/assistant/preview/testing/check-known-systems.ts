// Has the agent's preview use a form of each known system's own components. It installs their packages from the
// registry, so it is no part of the tests:
//   dist/node host/assistant/preview/testing/check-known-systems.ts [carbon material …]
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { until } from '../../../../tests/support/until.ts'
import { applyDesignPack } from '../../design/apply-design-pack.ts'
import { toolResultText } from '../../tools/guest-tool.ts'
import { openToolsInGuest } from '../../tools/testing/tools-in-guest.ts'
import { refNamed } from './open-preview.ts'

/**
 * Resolved from this module's own folder, so the script can be started from any directory.
 */
const TEMPLATE = join(import.meta.dirname, '../../../../workspace-template')

/** A text field "Name", a checkbox "Watered" and a button "Add", as each system writes them. */
const FORMS: Record<string, { imports: string; controls: string }> = {
  carbon: {
    imports: `import { Button, Checkbox, TextInput } from '@carbon/react'`,
    controls: `<TextInput id="name" labelText="Name" value={name} onChange={(event) => setName(event.target.value)} />
      <Checkbox id="watered" labelText="Watered" checked={watered} onChange={toggle} />
      <Button type="submit">Add</Button>`,
  },
  cloudscape: {
    imports: `import { Button, Checkbox, FormField, Input } from '@cloudscape-design/components'`,
    controls: `<FormField label="Name"><Input value={name} onChange={({ detail }) => setName(detail.value)} /></FormField>
      <Checkbox checked={watered} onChange={toggle}>Watered</Checkbox>
      <Button formAction="submit">Add</Button>`,
  },
  fluent: {
    imports: `import { Button, Checkbox, Field, Input } from '@fluentui/react-components'`,
    controls: `<Field label="Name"><Input value={name} onChange={(_, { value }) => setName(value)} /></Field>
      <Checkbox label="Watered" checked={watered} onChange={toggle} />
      <Button type="submit">Add</Button>`,
  },
  material: {
    imports: `import '@material/web/all.js'`,
    // Enter in this text field submits no form by itself.
    controls: `<md-outlined-text-field label="Name" onInput={(event) => setName(event.target.value)}
        onKeyDown={(event) => event.key === 'Enter' && event.target.form.requestSubmit()} />
      <label><md-checkbox onInput={toggle} />Watered</label>
      <md-filled-button>Add</md-filled-button>`,
  },
  primer: {
    imports: `import { Button, Checkbox, FormControl, TextInput } from '@primer/react'`,
    controls: `<FormControl>
        <FormControl.Label>Name</FormControl.Label>
        <TextInput value={name} onChange={(event) => setName(event.target.value)} />
      </FormControl>
      <FormControl>
        <Checkbox checked={watered} onChange={toggle} /><FormControl.Label>Watered</FormControl.Label>
      </FormControl>
      <Button type="submit">Add</Button>`,
  },
}

/**
 * Writes an App around one system's controls, which rely on the names declared here: name,
 * setName, watered and toggle. `toggle` flips the state without reading its event, because the
 * systems pass different ones. The form is 3000 pixels high, far more than the preview's default
 * viewport of 768, so that scrolling can move the controls out of view.
 */
function pageOf({ imports, controls }: (typeof FORMS)[string]): string {
  return `import { useState } from 'react'
    ${imports}
    export function App() {
      const [name, setName] = useState('')
      const [watered, setWatered] = useState(false)
      const [added, setAdded] = useState('')
      const toggle = () => setWatered(!watered)
      const add = (event) => {
        event.preventDefault()
        setAdded(name + (watered ? ' is wet' : ' is dry'))
      }
      return <form onSubmit={add} style={{ height: 3000, padding: 24 }}>${controls}<p>{added}</p></form>
    }`
}

/**
 * Goes through one system in a guest of its own, released on return or failure. The steps build on
 * each other: each expected sentence depends on the name and the checkbox as the earlier steps
 * left them.
 */
async function checkSystem(system: string): Promise<void> {
  await using tools = await openToolsInGuest({ template: true })
  const { answer, call, app } = tools
  applyDesignPack(app.paths.sourceDir, `system.${system}`, { starterDir: TEMPLATE })
  await answer('write', { path: 'src/App.tsx', content: pageOf(FORMS[system]!) })
  await answer('app_runtime', { action: 'start' })
  const shows = (text: string) =>
    until(`${system} shows ${text}`, async () => {
      const snapshot = toolResultText(await call('preview'))
      // Gives the snapshot itself once the text is there, so that the caller can look up refs in
      // it; until then false, which means another try.
      return snapshot.includes(text) && snapshot
    })
  // With its quotes, the text matches the button's label in the element list, as
  // previewElementLine writes it.
  const snapshot = await shows('"Add"')
  // Refs are looked up in this first snapshot throughout, though `shows` takes newer ones in
  // between. So the check also needs an element to keep its ref from one snapshot to the next.
  const act = (action: string, name: string, text?: string) =>
    answer('preview', { action, ref: refNamed(snapshot, name), text })

  await act('fill', 'Name', 'Fern')
  await act('click', 'Watered')
  await act('click', 'Add')
  await shows('Fern is wet')
  // Filling a checkbox with "no" has to clear it: it was checked by the click above, and the next
  // sentence must say dry.
  await act('fill', 'Watered', 'no')
  // Typing adds to what the field holds, where filling set it: "Fern" and "ery" make "Fernery".
  await act('type', 'Name', 'ery')
  // No ref is given, so the key goes to the field that typing left focused, and Enter there has to
  // submit the form.
  await answer('preview', { action: 'press', key: 'Enter' })
  await shows('Fernery is dry')
  await answer('preview', { action: 'scroll' })
  // Once scrolled, the controls are out of view, and the list of elements has to be empty although
  // the form is still in the page.
  assert.match(await answer('preview'), /\(none found\)/)
}

const named = process.argv.slice(2)
// One system after another; the first failure ends the run, so the systems after it are not tried.
for (const system of named.length > 0 ? named : Object.keys(FORMS)) {
  await checkSystem(system)
  console.log(`${system}: works`)
}
