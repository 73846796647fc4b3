import type { ComposedTree } from './tree.in-page.ts'

/** Roles and names of elements as assistive programs get them. It must not refer to anything outside itself. */
export function accessibleNames(tree: ComposedTree) {
  const NAME_LENGTH = 200
  // No plain record: a page may call an element "constructor".
  const ROLE_OF_TAG = new Map(
    Object.entries({
      article: 'article',
      aside: 'complementary',
      button: 'button',
      canvas: 'canvas',
      details: 'group',
      dialog: 'dialog',
      embed: 'embed',
      fieldset: 'group',
      figure: 'figure',
      footer: 'contentinfo',
      form: 'form',
      h1: 'heading',
      h2: 'heading',
      h3: 'heading',
      h4: 'heading',
      h5: 'heading',
      h6: 'heading',
      header: 'banner',
      iframe: 'iframe',
      frame: 'iframe',
      li: 'listitem',
      main: 'main',
      menu: 'list',
      meter: 'meter',
      nav: 'navigation',
      ol: 'list',
      optgroup: 'group',
      option: 'option',
      output: 'status',
      progress: 'progressbar',
      section: 'region',
      summary: 'button',
      table: 'table',
      td: 'cell',
      textarea: 'textbox',
      th: 'columnheader',
      tr: 'row',
      ul: 'list',
      video: 'video',
      audio: 'audio',
    }),
  )
  const ROLE_OF_INPUT: Record<string, string> = {
    button: 'button',
    checkbox: 'checkbox',
    color: 'textbox',
    file: 'button',
    hidden: '',
    image: 'button',
    number: 'spinbutton',
    radio: 'radio',
    range: 'slider',
    reset: 'button',
    search: 'searchbox',
    submit: 'button',
  }
  /** Roles of elements that are called by what is written in them. */
  const NAMED_BY_CONTENT =
    /^(?:button|link|heading|tab|menuitem|menuitemcheckbox|menuitemradio|option|checkbox|radio|switch|treeitem|tooltip|columnheader|rowheader)$/
  const TITLE = ':scope > :is(caption, figcaption, legend, title)'
  const PARTS_OF_PAGE = /^(?:header|footer)$/
  const NAMED_PARTS = /^(?:section|form)$/

  const clean = (text: string) =>
    text.replace(/[\s\u0000-\u001f\u007f-\u009f\u200b-\u200f\u2028-\u202e\u2060-\u206f\ufeff]+/g, ' ').trim()

  function roleOf(element: Element): string {
    const { localName } = element
    const given = element.getAttribute('role')?.trim().split(/\s+/)[0]?.toLowerCase()
    if (given && /^[a-z]+$/.test(given)) return /^(?:none|presentation|generic)$/.test(given) ? '' : given
    if (localName === 'a' || localName === 'area') return element.hasAttribute('href') ? 'link' : ''
    if (localName === 'input') {
      const { type, list } = element as HTMLInputElement
      return list ? 'combobox' : (ROLE_OF_INPUT[type] ?? 'textbox')
    }
    if (localName === 'select') {
      const { multiple, size } = element as HTMLSelectElement
      return multiple || size > 1 ? 'listbox' : 'combobox'
    }
    if (localName === 'img') return element.getAttribute('alt') === '' ? '' : 'img'
    if (localName === 'svg')
      return element.querySelector(':scope > title') || element.hasAttribute('aria-label') ? 'img' : ''
    if (PARTS_OF_PAGE.test(localName) && element.parentElement?.closest('article,aside,main,nav,section')) return ''
    if (NAMED_PARTS.test(localName) && !element.getAttribute('aria-label') && !element.getAttribute('aria-labelledby'))
      return ''
    if (/^(?:true|plaintext-only)$/.test((element as HTMLElement).contentEditable)) return 'textbox'
    return ROLE_OF_TAG.get(localName) ?? ''
  }

  /** What is written in an element, in the order in which it is drawn. */
  function textOf(element: Element, most = NAME_LENGTH): string {
    let text = ''
    function add(node: Node) {
      if (text.length > most * 2) return
      if (node.nodeType === Node.TEXT_NODE) text += (node as Text).data
      if (node.nodeType !== Node.ELEMENT_NODE) return
      const inner = node as HTMLElement
      if (/^(?:script|style|noscript|template)$/.test(inner.localName)) return
      if (inner !== element && (inner.ariaHidden === 'true' || !inner.checkVisibility({ visibilityProperty: true })))
        if (getComputedStyle(inner).display !== 'contents') return
      const label = inner === element ? '' : (inner.getAttribute('aria-label') ?? inner.getAttribute('alt'))
      if (label) text += ` ${label} `
      else {
        const isBlock = inner !== element && !getComputedStyle(inner).display.startsWith('inline')
        if (isBlock) text += ' '
        for (const child of tree.childrenOf(inner)) add(child)
        if (isBlock) text += ' '
      }
    }
    add(element)
    return cut(clean(text), most)
  }
  const cut = (text: string, most: number) => (text.length > most ? `${text.slice(0, most - 1).trimEnd()}…` : text)

  function labelledBy(element: Element): string {
    const ids = element.getAttribute('aria-labelledby')?.split(/\s+/) ?? []
    const root = element.getRootNode() as Document | ShadowRoot
    return ids
      .map((id) => root.getElementById?.(id))
      .flatMap((label) => (label ? textOf(label) || label.textContent || '' : []))
      .join(' ')
  }

  function nativeName(element: Element): string {
    const { localName } = element
    if (localName === 'input' || localName === 'select' || localName === 'textarea') {
      const input = element as HTMLInputElement
      if (/^(?:button|submit|reset)$/.test(input.type) && localName === 'input')
        return input.value || { submit: 'Submit', reset: 'Reset' }[input.type as string] || ''
      const labels = [...(input.labels ?? [])].map((label) => textOf(label))
      return labels.join(' ') || (input.type === 'image' ? input.alt : '')
    }
    const title = /^(?:fieldset|figure|svg|table)$/.test(localName) && element.querySelector(TITLE)
    if (title) return title.textContent ?? ''
    return /^(?:img|area)$/.test(localName) ? (element.getAttribute('alt') ?? '') : ''
  }

  function nameOf(element: Element, role = roleOf(element)): string {
    const name =
      clean(labelledBy(element)) ||
      clean(element.getAttribute('aria-label') ?? '') ||
      clean(nativeName(element)) ||
      (NAMED_BY_CONTENT.test(role) ? textOf(element) : '') ||
      clean(element.getAttribute('title') ?? '') ||
      clean(element.getAttribute('placeholder') ?? element.getAttribute('aria-placeholder') ?? '')
    return cut(name, NAME_LENGTH)
  }

  return { clean, cut, roleOf, nameOf, textOf, isNamedByContent: (role: string) => NAMED_BY_CONTENT.test(role) }
}

export type AccessibleNames = ReturnType<typeof accessibleNames>
