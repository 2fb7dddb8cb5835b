/*
 * Draws the dialogs for creating an app, for the onboarding and for renaming. What is typed,
 * whether a call runs and why it failed live in a form store that each dialog makes for itself;
 * the components show it and pass events on. Creating and onboarding share one body, whose two
 * buttons call the same submit, with the chosen design or with null. The designs come from a
 * shared store that both dialogs load when they mount.
 */
import { type ReactNode, useEffect } from 'react'
import { Alert } from '../controls/alert.tsx'
import { Button } from '../controls/button.tsx'
import { Dialog, DialogDescription, DialogTitle } from '../controls/dialog.tsx'
import { DoingLine } from '../controls/doing-line.tsx'
import { TextField } from '../controls/text-field.tsx'
import { useOwnStore } from '../controls/use-own-store.ts'
import { DesignCarousel } from '../designs/design-carousel.tsx'
import { useDesignPackStore } from '../designs/design-pack-store.ts'
import { designTexts } from '../designs/texts.ts'
import { runtimePhaseLabel } from '../preview/preview-cover.ts'
import { useShellUiStore } from '../ui-state/shell-ui-store.ts'
import {
  type AppForm,
  canRename,
  canSubmit,
  createNewAppForm,
  createOnboardingForm,
  createRenameForm,
} from './app-forms.ts'
import { APP_NAME_LIMIT, isValidAppName } from './app-name.ts'
import { appFormTexts, createTexts, onboardingTexts, renameTexts } from './texts.ts'
import { useWorkspaceStore } from './workspace-store.ts'

/**
 * Focus selects the whole name, so that typing replaces a suggested one. An invalid name is marked
 * but can still be typed; whether it may be sent is decided at the buttons and in the form.
 */
function AppNameField(props: { name: string; disabled: boolean; onChange(name: string): void }) {
  return (
    <TextField
      label={appFormTexts.name}
      autoFocus
      autoComplete="off"
      spellCheck={false}
      maxLength={APP_NAME_LIMIT}
      value={props.name}
      disabled={props.disabled}
      aria-invalid={!isValidAppName(props.name)}
      onFocus={(event) => event.target.select()}
      onChange={(event) => props.onChange(event.target.value)}
    />
  )
}

/** What takes so long: the packages of a design may have to be installed first. */
function Progress({ otherwise }: { otherwise: string }) {
  const status = useShellUiStore((ui) => ui.runtimeStatus)
  // Only in these two states does the runtime's own step say more than the text of the caller.
  const working = status.state === 'starting' || status.state === 'restarting'
  return <DoingLine text={working ? runtimePhaseLabel(status) : otherwise} />
}

/** A name, a design, and the two ways on: what "New app" and the onboarding have in common. */
function AppFormBody(props: {
  form: AppForm
  /**
   * Each dialog brings its own DialogTitle in here, as the body renders none.
   */
  heading: ReactNode
  designNote: string
  /**
   * Replaces the text of the submit button while the form is busy.
   */
  busyText: string
  /** What is happening while the app itself reports no step. */
  doing: string
  /**
   * Stands to the left of the skip button. Creating an app puts its Cancel here; the onboarding
   * leaves it out, as it can't be cancelled.
   */
  before?: ReactNode
}) {
  const { form } = props
  // This error is about loading the designs and shows only while the form has none of its own. The
  // loading text appears only without packs, so loading again doesn't take the carousel away.
  const { packs, loading, error } = useDesignPackStore()
  return (
    <form
      className="flex min-h-0 flex-col"
      onSubmit={(event) => {
        // Otherwise the browser would send the form itself and load the page anew.
        event.preventDefault()
        void form.submit(form.designId)
      }}
    >
      <div className="flex min-h-0 flex-col gap-5 overflow-y-auto px-6 pt-6 pb-4 short:gap-3 short:pt-4 short:pb-3">
        {props.heading}
        <AppNameField name={form.name} disabled={form.busy} onChange={form.setName} />
        <div className="flex flex-col gap-3">
          <div className="flex flex-wrap items-baseline gap-x-2">
            <h3 className="text-[13px] font-medium">{appFormTexts.chooseDesign}</h3>
            <p className="text-[13px] text-soft">{props.designNote}</p>
          </div>
          <div inert={form.busy} className={form.busy ? 'opacity-50' : undefined}>
            {loading && packs.length === 0 ? (
              <p className="py-8 text-center text-soft">{designTexts.loading}</p>
            ) : (
              <DesignCarousel packs={packs} selectedId={form.designId} onSelect={form.chooseDesign} />
            )}
          </div>
        </div>
      </div>
      <footer className="flex flex-wrap items-center justify-end gap-2 border-t border-line px-6 py-4 short:py-3">
        <div className="w-full empty:hidden">
          <Alert text={form.error || error} />
        </div>
        {/* The buttons stay where they are, however long the text is. */}
        <div className="min-w-0 flex-1">{form.busy && <Progress otherwise={props.doing} />}</div>
        {props.before}
        <Button variant="ghost" disabled={!canSubmit(form, null, packs)} onClick={() => form.submit(null)}>
          {appFormTexts.skip}
        </Button>
        <Button type="submit" disabled={!canSubmit(form, form.designId, packs)}>
          {form.busy ? props.busyText : appFormTexts.useDesign}
        </Button>
      </footer>
    </form>
  )
}

/** Mounted only while it is open, so that every opening starts anew. */
export function CreateAppDialog({ onClose }: { onClose(): void }) {
  // The form gets onClose as well, besides the dialog and the Cancel button. A creation that fails
  // doesn't call it, so what was typed isn't lost.
  const form = useOwnStore(() => createNewAppForm(onClose))
  // void makes the effect return undefined. React would take a returned value for a cleanup
  // function, and a promise is none.
  useEffect(() => void useDesignPackStore.getState().load(), [])
  return (
    <Dialog open locked={form.busy} onOpenChange={onClose} described className="max-w-2xl">
      <AppFormBody
        form={form}
        designNote={createTexts.designNote}
        busyText={createTexts.busy}
        doing={createTexts.doing}
        heading={
          <header className="flex flex-col gap-1 pr-8">
            <DialogTitle className="text-lg">{createTexts.title}</DialogTitle>
            <DialogDescription className="text-soft">{createTexts.description}</DialogDescription>
          </header>
        }
        before={
          <Button variant="outline" disabled={form.busy} onClick={onClose}>
            {appFormTexts.cancel}
          </Button>
        }
      />
    </Dialog>
  )
}

/**
 * It is locked throughout and has no onOpenChange, so the person can't dismiss it. It goes when
 * OnboardingDialog finds the onboarding no longer open and stops rendering it.
 */
function Onboarding() {
  const form = useOwnStore(createOnboardingForm)
  useEffect(() => void useDesignPackStore.getState().load(), [])
  return (
    <Dialog open locked className="max-w-2xl">
      <AppFormBody
        form={form}
        designNote={onboardingTexts.designNote}
        busyText={onboardingTexts.busy}
        doing={onboardingTexts.doing}
        heading={
          <header className="flex flex-col gap-1">
            <p className="text-[13px] text-soft">{onboardingTexts.heading}</p>
            <DialogTitle className="text-2xl tracking-tight short:text-xl">
              {onboardingTexts.title}
            </DialogTitle>
          </header>
        }
      />
    </Dialog>
  )
}

export function OnboardingDialog() {
  // The comparison with false matters: before the identity has loaded the value is undefined, and
  // the dialog must not flash up for somebody who finished long ago. It also means that the
  // onboarding form is made only once there is an identity.
  const waiting = useWorkspaceStore(({ identity }) => identity?.onboardingComplete === false)
  return waiting ? <Onboarding /> : null
}

/**
 * currentName is both the text to begin with and the measure of a change: canRename gets it to
 * decide whether there is anything to save. While the form saves, the dialog is locked and Cancel
 * is disabled, so that the answer still finds it open.
 */
export function RenameAppDialog(props: { id: string; currentName: string; onClose(): void }) {
  const form = useOwnStore(() => createRenameForm(props.id, props.currentName, props.onClose))
  return (
    <Dialog open locked={form.saving} onOpenChange={props.onClose} className="max-w-md">
      <form
        className="flex flex-col gap-5 p-6"
        onSubmit={(event) => {
          event.preventDefault()
          // Dropping the promise loses nothing of a refusal: the form puts its reason into error,
          // which is shown above the buttons.
          void form.save()
        }}
      >
        <DialogTitle className="text-lg">{renameTexts.title}</DialogTitle>
        <AppNameField name={form.name} disabled={form.saving} onChange={form.setName} />
        <Alert text={form.error} />
        <footer className="flex justify-end gap-2">
          <Button variant="outline" disabled={form.saving} onClick={props.onClose}>
            {appFormTexts.cancel}
          </Button>
          <Button type="submit" disabled={!canRename(form, props.currentName)}>
            {form.saving ? renameTexts.busy : renameTexts.save}
          </Button>
        </footer>
      </form>
    </Dialog>
  )
}
