/**
 * Shows a text as an alert that screen readers announce, and draws nothing for null or an empty
 * text.
 */
export function Alert({ text }: { text: string | null }) {
  return text ? (
    <p role="alert" className="cursor-text text-danger select-text">
      {text}
    </p>
  ) : null
}
