/*
 * Turns the words of one `zenity` call into a dialog that a test can read and answer. The
 * constructor parses them once; `press`, `choose` and `cancel` then settle a single promise,
 * `answered`, whose value becomes the program's exit status and output. Only the first answer
 * counts, since a settled promise ignores later ones.
 */
import type { ProgramAnswer } from './stand-in-programs.ts'

const CANCELLED = 1

/** A dialog that the application has asked `zenity` to show. It stays open until the test answers. */
export class NativeDialog {
  readonly kind: 'message' | 'open-file' | 'open-folder' | 'save-file'
  readonly title: string
  /** The message and its detail, without markup. */
  readonly text: string
  readonly buttons: string[]
  readonly suggestedPath: string | undefined
  readonly #words: string[]
  readonly #answer = Promise.withResolvers<ProgramAnswer>()
  readonly answered = this.#answer.promise

  constructor(words: string[]) {
    this.#words = words
    if (!words.includes('--file-selection')) this.kind = 'message'
    else if (words.includes('--save')) this.kind = 'save-file'
    else this.kind = words.includes('--directory') ? 'open-folder' : 'open-file'
    this.title = this.#values('title').join()
    this.text = withoutMarkup(this.#values('text').join())
    // In this order, whatever the order of the words. Only labels that were passed are listed, so
    // a default button can't be pressed by name.
    this.buttons = ['ok-label', 'extra-button', 'cancel-label'].flatMap((option) => this.#values(option))
    this.suggestedPath = this.#values('filename')[0]
  }

  press(button: string): void {
    if (!this.buttons.includes(button)) throw new Error(`No "${button}" among ${this.buttons.join(', ')}`)
    // An extra button ends with status 1 just as a cancel does; its label on the output tells them
    // apart.
    if (this.#values('ok-label').includes(button)) this.#answer.resolve({})
    else if (this.#values('cancel-label').includes(button)) this.cancel()
    else this.#answer.resolve({ status: CANCELLED, output: `${button}\n` })
  }

  choose(path: string): void {
    if (this.kind === 'message') throw new Error(`This dialog asks for no file: ${this.text}`)
    this.#answer.resolve({ output: `${path}\n` })
  }

  cancel(): void {
    this.#answer.resolve({ status: CANCELLED })
  }

  #values(option: string): string[] {
    const start = `--${option}=`
    return this.#words.filter((word) => word.startsWith(start)).map((word) => word.slice(start.length))
  }
}

function withoutMarkup(text: string): string {
  // `&amp;` comes last, so that `&amp;lt;` ends as the text `&lt;` and not as `<`.
  const escapes = Object.entries({ '\\\\': '\\', '&lt;': '<', '&gt;': '>', '&amp;': '&' })
  return escapes.reduce((plain, [from, to]) => plain.replaceAll(from, to), text.replace(/<\/?b>/g, ''))
}
