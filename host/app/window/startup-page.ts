/**
 * Builds the page for the time before an app is there and packs it into a data address, so it
 * needs neither file nor server.
 */
const LATE = 'The first time takes a little longer.'

/**
 * Without a step the small line stays hidden for 4 seconds and then shows the general hint; with
 * one, the inline style drops that delay. The address has to be encoded because the `#` of the
 * first colour would otherwise begin a fragment and cut the page off.
 */
const html = (step: string | undefined) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Quorlin</title>
<style>
  html { height: 100%; background: #1d2021; color: #d5c4a1; color-scheme: dark }
  body { height: 100%; margin: 0; display: grid; place-content: center; justify-items: center; gap: 20px;
    font: 500 15px/1.4 system-ui, sans-serif; letter-spacing: .01em }
  i { width: 112px; height: 2px; border-radius: 1px; overflow: hidden; background: #3c3836 }
  i::after { content: ""; display: block; width: 40%; height: 100%; border-radius: 1px; background: #d5c4a1;
    animation: pass 1.4s ease-in-out infinite alternate }
  @keyframes pass { to { transform: translateX(150%) } }
  small { font: inherit; font-weight: 400; color: #a89984; visibility: hidden; animation: late 0s 4s forwards }
  @keyframes late { to { visibility: visible } }
  @media (prefers-reduced-motion: reduce) { i::after { animation: none; width: 100%; opacity: .5 } }
</style>
<body role="status">Starting Quorlin…<i></i><small${step ? ' style="animation: none; visibility: visible"' : ''}>${step ?? LATE}</small></body>
</html>`

/** Shown when the window is there before an app is. `step` tells at once what takes so long. */
export const startupPage = (step?: string) => `data:text/html;charset=utf-8,${encodeURIComponent(html(step))}`
