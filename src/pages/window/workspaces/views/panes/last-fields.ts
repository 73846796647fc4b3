import { isWriting } from '#pages/kit/keyboard'
import { commonTable } from '#pages/kit/system'

type Field = HTMLInputElement | HTMLTextAreaElement

interface LastField {
  label: string
  /** Absent where the field itself knows it, as an editor does. */
  selection?: readonly [start: number, end: number]
}

/** By pane: where the user last wrote in it. All windows know that, so he goes on there when the pane changes its window. */
const lastFields = commonTable<LastField>('last-fields')
export const shareLastFields = lastFields.share

const FIELDS = 'input, textarea, [contenteditable="true"]'
export const isField = (element: Element): boolean => element.matches(FIELDS)

const hasSelection = (element: Element): element is Field => 'selectionStart' in element

export function noteField(paneId: string, element: Element): void {
  const label = element.getAttribute('aria-label')
  if (!label || !isField(element)) return
  const { selectionStart: start, selectionEnd: end } = hasSelection(element) ? element : {}
  lastFields.set(paneId, { label, ...(typeof start === 'number' && { selection: [start, end ?? start] }) })
}

/**
 * Gives the keyboard to the field in which the user wrote in another window, as soon as it is there, unless he has turned to
 * something else. The returned function calls that off.
 */
export function resumeField(paneId: string, body: Element): () => void {
  let known: LastField | undefined
  const observer = new MutationObserver(resume)
  function resume(): void {
    const isTaken = document.activeElement !== document.body || isWriting()
    const field = [...body.querySelectorAll<HTMLElement>(FIELDS)].find((each) => each.ariaLabel === known?.label)
    if (isTaken || field) observer.disconnect()
    if (isTaken || !field) return
    field.focus({ preventScroll: true })
    if (known?.selection && hasSelection(field)) field.setSelectionRange(...known.selection)
  }
  const callOff = lastFields.whenKnown(paneId, (told) => {
    known = told
    observer.observe(body, { childList: true, subtree: true })
    resume()
  })
  return () => {
    callOff()
    observer.disconnect()
  }
}
