/**
 * Whether boxes, lists or files were chosen in the document. What is written there is known without a look. Runs in a web
 * page: it must not refer to anything outside itself.
 */
export function holdsChoices(): boolean {
  const isChosen = (field: HTMLInputElement | HTMLSelectElement) =>
    'options' in field
      ? [...field.options].some((option, place) => place > 0 && option.selected && !option.hasAttribute('selected'))
      : field.checked !== field.defaultChecked || (field.files?.length ?? 0) > 0
  return [...document.querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select')].some(isChosen)
}

/** Whether a field that the document shows holds text. Runs in a web page: it must not refer to anything outside itself. */
export function holdsText(): boolean {
  const unwritten = ['hidden', 'button', 'submit', 'reset', 'image', 'checkbox', 'radio', 'range', 'color', 'file']
  const textIn = (field: HTMLElement) => {
    if (!('value' in field)) return field.textContent ?? ''
    return 'type' in field && unwritten.includes(String(field.type)) ? '' : String(field.value)
  }
  return [
    ...document.querySelectorAll<HTMLElement>('input, textarea, [contenteditable]:not([contenteditable=false])'),
  ].some((field) => field.checkVisibility() && textIn(field).trim() !== '')
}
