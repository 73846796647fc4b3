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

/**
 * Whether a field that the document shows holds text, also one of a component or an editor with a document of its own. Runs in
 * a web page: it must not refer to anything outside itself.
 */
export function holdsText(): boolean {
  const fields = 'input, textarea, [contenteditable]:not([contenteditable=false])'
  const unwritten = ['hidden', 'button', 'submit', 'reset', 'image', 'checkbox', 'radio', 'range', 'color', 'file']
  const textIn = (field: HTMLElement) => {
    if (!('value' in field)) return field.textContent ?? ''
    return 'type' in field && unwritten.includes(String(field.type)) ? '' : String(field.value)
  }
  const isIn = (root: ParentNode): boolean =>
    [...root.querySelectorAll<HTMLElement>('*')].some((element) => {
      if (element.matches(fields) && element.checkVisibility() && textIn(element).trim() !== '') return true
      const inner = element.shadowRoot ?? ('contentDocument' in element && (element.contentDocument as Document | null))
      return Boolean(inner) && isIn(inner as ParentNode)
    })
  return isIn(document)
}
