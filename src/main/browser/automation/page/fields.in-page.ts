import type { FieldValue, Trouble } from './messages.ts'
import type { AccessibleNames } from './names.in-page.ts'
import type { ComposedTree } from './tree.in-page.ts'

/** Prepares fields for what is typed into them, and fills those that nobody types into. It refers to nothing outside. */
export function fields(tree: ComposedTree, names: AccessibleNames) {
  /** Types of fields whose values come from pickers of the browser, not from keys. */
  const PICKED = /^(?:color|date|datetime-local|month|range|time|week)$/
  const INPUTS = 'input,textarea,select,[contenteditable=""],[contenteditable=true],[contenteditable=plaintext-only]'
  const concealed = new WeakSet<Element>()
  let stopHearing = () => {}
  /** The page has taken something of what was typed, whatever it has made of it. */
  let heard = false

  function hear() {
    stopHearing()
    heard = false
    const note = (event: Event) => {
      if (event.type === 'input') heard = true
      // An editor that takes each key for itself leaves nothing for the field.
      else
        setTimeout(() => {
          heard ||= event.defaultPrevented
        })
    }
    for (const type of ['input', 'keydown', 'beforeinput']) addEventListener(type, note, { capture: true })
    stopHearing = () => {
      for (const type of ['input', 'keydown', 'beforeinput']) removeEventListener(type, note, { capture: true })
    }
  }
  const isEditable = (element: Element) => (element as HTMLElement).isContentEditable

  /** The element itself, the one its label names, or the only one in it. */
  function fieldOf(number: number): HTMLInputElement | undefined {
    const element = tree.element(number)
    if (!element) return undefined
    const field = element.matches(INPUTS) || isEditable(element) ? element : (element as HTMLLabelElement).control
    const inside = field ? [] : element.querySelectorAll(INPUTS)
    return (field ?? (inside.length === 1 ? inside[0] : undefined)) as HTMLInputElement | undefined
  }

  const announce = (field: Element) => {
    for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true, composed: true }))
  }
  /** "1 250,50" as fields for numbers want it: they drop whatever is no digit or point, and with it the comma. */
  const asNumber = (text: string) =>
    /^[+-]?[\d\s]+(?:,\d+)?$/.test(text.trim()) ? text.replace(/\s/g, '').replace(',', '.') : text
  /** "31.12.2026 9:30" as fields for dates want it. */
  function asDate(text: string) {
    const [, day, month, year, time] = /^(\d{1,2})\.(\d{1,2})\.(\d{4})(?:,? (\d{1,2}:\d{2}))?$/.exec(text.trim()) ?? []
    if (!day || !month) return text
    const date = `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`
    return time ? `${date}T${time.padStart(5, '0')}` : date
  }
  // The text as it is drawn, with its line ends.
  // biome-ignore lint/performance/useDomNodeTextContent: the DOM's own text has none
  const textIn = (field: HTMLInputElement) => (isEditable(field) ? field.innerText : field.value)

  function choose(select: HTMLSelectElement, wanted: string): boolean {
    const folded = names.clean(wanted).toLowerCase()
    const options = [...select.options]
    const option =
      options.find(({ text, value }) => names.clean(text) === names.clean(wanted) || value === wanted) ??
      options.find(({ text }) => names.clean(text).toLowerCase() === folded)
    if (!option || option.disabled) return false
    if (select.multiple) option.selected = true
    else select.selectedIndex = option.index
    announce(select)
    return true
  }

  return {
    /** What kind of field it is: "text" and "secret" take keys, "value" is set by `setValue`, "toggle" by a click. */
    kindOf(number: number): 'text' | 'secret' | 'value' | 'toggle' | 'none' {
      const field = fieldOf(number)
      if (!field) {
        const role = tree.element(number) && names.roleOf(tree.element(number)!)
        return /^(?:checkbox|radio|switch|menuitemcheckbox|menuitemradio)$/.test(role ?? '') ? 'toggle' : 'none'
      }
      if (isEditable(field) || field.localName === 'textarea') return 'text'
      if (field.localName === 'select' || PICKED.test(field.type)) return 'value'
      if (/^(?:checkbox|radio)$/.test(field.type)) return 'toggle'
      if (field.type === 'password') return 'secret'
      return /^(?:button|file|hidden|image|reset|submit)$/.test(field.type) ? 'none' : 'text'
    },
    isOn(number: number): boolean {
      const element = tree.element(number)
      return fieldOf(number)?.checked ?? element?.ariaChecked === 'true'
    },

    /** Gives it the focus; what is typed next replaces its text, or is added to the end. */
    begin(number: number, replace: boolean, text: string): Trouble | { before: string; text: string } {
      const field = fieldOf(number)
      if (!field) return { trouble: 'no-field' }
      if (field.disabled) return { trouble: 'disabled' }
      if (field.readOnly) return { trouble: 'readonly' }
      tree.given.set(field, replace ? text : `${tree.given.get(field) ?? ''}${text}`)
      field.focus({ preventScroll: true })
      if (isEditable(field)) {
        const selection = getSelection()
        selection?.selectAllChildren(field)
        if (!replace) selection?.collapseToEnd()
      } else if (replace) field.select()
      else {
        try {
          field.setSelectionRange(field.value.length, field.value.length)
        } catch {
          // Fields for numbers and addresses of mail have no caret that scripts could move; it is at the end.
        }
      }
      hear()
      return { before: textIn(field), text: field.type === 'number' ? asNumber(text) : text }
    },
    /** `before`: what `begin` found. */
    async typed(number: number, before: string, text: string): Promise<FieldValue> {
      // The last key may still be on its way through the page.
      await new Promise((resolve) => setTimeout(resolve))
      stopHearing()
      const field = fieldOf(number)
      const value = field ? textIn(field) : ''
      // A field may write it otherwise, as a phone number, and a page may take the field away or empty it.
      const refused = !!field && text !== '' && !heard && value === before && !value.includes(text)
      return { value: field?.type === 'password' ? '' : value, refused }
    },

    setValue(number: number, value: string): FieldValue {
      const field = fieldOf(number)
      if (!field || field.disabled) return { value: '', refused: true }
      if (field.localName === 'select') {
        const select = field as unknown as HTMLSelectElement
        const chosen = choose(select, value)
        return { value: names.clean(select.selectedOptions[0]?.text ?? ''), refused: !chosen }
      }
      field.focus({ preventScroll: true })
      field.value = field.type.startsWith('date') ? asDate(value) : value
      tree.given.set(field, field.value)
      announce(field)
      // The browser drops a value that does not fit the field.
      return {
        value: field.value,
        refused: value !== '' && (field.value === '' || field.type === 'range') && field.value !== value,
      }
    },

    /** Fields with one of these texts are drawn as dots, all others as they were. */
    conceal(texts: readonly string[]) {
      for (const field of document.querySelectorAll<HTMLInputElement>('input,textarea')) {
        const isSecret = texts.includes(field.value)
        if (isSecret) field.style.setProperty('-webkit-text-security', 'disc', 'important')
        else if (concealed.has(field)) field.style.removeProperty('-webkit-text-security')
        if (isSecret) concealed.add(field)
        else concealed.delete(field)
      }
    },

    /** The element itself, the one that its label names, or the only one in it. */
    fileField(number: number): Element | undefined {
      const element = tree.element(number)
      const isFile = (field: Element | null | undefined) => (field as HTMLInputElement | undefined)?.type === 'file'
      const control = (element?.closest('label') as HTMLLabelElement | null)?.control
      if (isFile(element)) return element
      if (isFile(control)) return control!
      const inside = element?.querySelectorAll('input[type=file]') ?? []
      return inside.length === 1 ? inside[0] : undefined
    },
  }
}

export type Fields = ReturnType<typeof fields>
