// The page of a dialog window: a message box, or a chooser of a folder or a file.
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { watchHeldKeys } from '#pages/kit/keyboard'
import { applyUiTheme, lastTheme } from '#pages/kit/themes'
import { REST_MS } from '#shared/window/dialogs'
import { Box } from './box.tsx'
import { call, close } from './calls.ts'
import { Chooser } from './chooser.tsx'
import './dialog.css'

const PRESSES = ['keydown', 'pointerdown']

const theme = lastTheme()
applyUiTheme(theme)
watchHeldKeys()
addEventListener('keydown', ({ key, defaultPrevented }) => {
  if (key === 'Escape' && !defaultPrevented) close({})
})

const view = await call('view')
document.title = view.title
const place = document.body.appendChild(document.createElement('main'))
const root = createRoot(place)
const isCareful = view.kind === 'box' && view.careful === true
const render = (answerable: boolean) =>
  root.render(view.kind === 'box' ? <Box view={view} answerable={answerable} /> : <Chooser view={view} />)
flushSync(() => render(!isCareful))
// A layout makes the page ask for its fonts; the height counts only with them.
place.getBoundingClientRect()
await document.fonts.ready
await call('ready', { background: theme.ui.bg, height: view.kind === 'box' ? place.offsetHeight : undefined })
if (isCareful) {
  let timer: ReturnType<typeof setTimeout> | undefined
  const allow = () => {
    for (const type of PRESSES) removeEventListener(type, waitForRest, true)
    render(true)
  }
  const waitForRest = () => {
    clearTimeout(timer)
    timer = setTimeout(allow, REST_MS)
  }
  for (const type of PRESSES) addEventListener(type, waitForRest, true)
  waitForRest()
}
