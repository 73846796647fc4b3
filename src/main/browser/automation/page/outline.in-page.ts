import type { FoundTargets, FoundText, Outline } from './messages.ts'
import type { AccessibleNames } from './names.in-page.ts'
import type { ComposedTree } from './tree.in-page.ts'

/** Writes a page down in short lines for a reader who cannot see it. It must not refer to anything outside itself. */
export function outlines(tree: ComposedTree, names: AccessibleNames) {
  const TEXT_LENGTH = 10_000
  const ENTRY_LENGTH = 160
  /** Addresses of advertisements and searches are long; whoever wants one whole reads its link alone. */
  const ADDRESS_LENGTH = 100
  const OPTIONS = 12
  const UNSEEN = /^(?:script|style|noscript|template|head|link|meta|title|source|track|datalist|param|br|wbr|hr)$/
  /** Elements whose content is their value. */
  const FIELD = /^(?:input|select|textarea|iframe|video|audio|canvas)$/
  /** Roles of elements that a user can do something with. */
  const CONTROL =
    /^(?:button|link|textbox|searchbox|checkbox|radio|combobox|listbox|option|switch|slider|spinbutton|tab|menuitem|menuitemcheckbox|menuitemradio|treeitem|iframe|canvas|video|audio|embed)$/
  /** A place worth naming, to scroll to it or to read it alone. */
  const PLACE = /^(?:dialog|alertdialog|img|region|form|table|main|navigation|grid|tree|article)$/

  const CELL = /^(?:grid)?cell\b ?/
  const ROW = 'tr,li,article,[role=row],[role=listitem]'
  const USABLE = 'a[href],button,input,select,textarea,[tabindex]'

  interface Line {
    depth: number
    text: string
    isText: boolean
    /** An element that is a frame. */
    frame: number
  }

  /** With its line ends, and without what is hidden; a drawing has neither. */
  // biome-ignore lint/performance/useDomNodeTextContent: the DOM's own text has neither
  const textDrawn = (element: Element) => (element as HTMLElement).innerText ?? element.textContent ?? ''
  const quoted = (text: string) => JSON.stringify(text)

  /** On the same site the path alone, with its letters readable. */
  function leadsTo(link: HTMLAnchorElement, most: number): string {
    if (!/^(?:https?|mailto|tel):/.test(String(link.href))) return ''
    const { origin, pathname, search } = location
    const page = `${origin}${pathname}${search}`
    // A link within the site repeats the password with which the page was opened.
    const href = link.origin === origin ? link.href.replace(/^(https?:\/\/)[^/?#]*@/, '$1') : link.href
    const isHere = href.startsWith(`${page}#`)
    const address = isHere ? link.hash : href.replace(link.origin === origin ? origin : '', '')
    const readable = address.replace(/(?:%[89a-f][\da-f])+/gi, (bytes) => {
      try {
        return decodeURIComponent(bytes)
      } catch {
        return bytes
      }
    })
    return address && ` → ${names.cut(readable, most)}`
  }

  function contentOf(element: Element, role: string): string {
    if ((element as HTMLLabelElement).control && (element as HTMLLabelElement).control !== element)
      return contentOf((element as HTMLLabelElement).control!, role)
    if (element.localName === 'select') {
      const { selectedOptions, options } = element as HTMLSelectElement
      const texts = [...options].slice(0, OPTIONS).map(({ text }) => quoted(names.cut(names.clean(text), 80)))
      const rest = options.length > OPTIONS ? `, … всего ${options.length}` : ''
      const chosen = [...selectedOptions].map(({ text }) => quoted(names.clean(text))).join(', ')
      return ` = ${chosen || '""'} (${texts.join(', ')}${rest})`
    }
    if (element.localName === 'input' || element.localName === 'textarea') {
      const { value, type, files } = element as HTMLInputElement
      if (type === 'password') return value && ' = "•••"'
      if (type === 'file')
        return ` [file]${files?.length ? ` = ${quoted([...files].map((file) => file.name).join(', '))}` : ''}`
      if (/^(?:checkbox|radio|button|submit|reset|image)$/.test(type)) return ''
      return value && ` = ${quoted(names.cut(names.clean(value), TEXT_LENGTH))}`
    }
    if (role === 'textbox' || role === 'searchbox') {
      const text = names.textOf(element, TEXT_LENGTH)
      return text && ` = ${quoted(text)}`
    }
    return element.ariaValueText || element.ariaValueNow ? ` = ${element.ariaValueText || element.ariaValueNow}` : ''
  }

  function statesOf(element: Element, role: string): string {
    const states: string[] = []
    const { checked, indeterminate } = element as HTMLInputElement
    if (/^(?:checkbox|radio|switch|menuitemcheckbox|menuitemradio)$/.test(role)) {
      if (element.ariaChecked === 'mixed' || indeterminate) states.push('mixed')
      else if (element.ariaChecked === 'true' || checked) states.push('checked')
    }
    if (element.ariaPressed === 'true') states.push('pressed')
    if (element.ariaSelected === 'true') states.push('selected')
    const { localName, parentElement } = element
    const isOpen = localName === 'summary' ? String((parentElement as HTMLDetailsElement).open) : element.ariaExpanded
    if (isOpen) states.push(isOpen === 'true' ? 'expanded' : 'collapsed')
    if (element.matches(':disabled') || element.ariaDisabled === 'true') states.push('disabled')
    if ((element as HTMLInputElement).readOnly) states.push('readonly')
    if (element.ariaInvalid === 'true' || element.matches(':user-invalid')) states.push('invalid')
    if (element === document.activeElement && element !== document.body) states.push('focused')
    return states.map((state) => ` [${state}]`).join('')
  }

  /** A row of a table with its cells, or a short entry of a list. */
  function fitsInLine(role: string, inside: Line[], depth: number): boolean {
    if (role !== 'row' && role !== 'listitem' && !CELL.test(role)) return false
    const length = inside.reduce((sum, { text }) => sum + text.length, 0)
    return inside.every((each) => each.depth === depth + 1 && !each.frame) && (role === 'row' || length < ENTRY_LENGTH)
  }

  /** How an element is told, if at all. `silent`: the texts around it are part of a name that stands there already. */
  function judge(element: HTMLElement, style: CSSStyleDeclaration, silent: boolean, inPointer: boolean) {
    const isHidden = style.visibility !== 'visible'
    const role = isHidden ? '' : names.roleOf(element)
    const { control = null } = element as Partial<HTMLLabelElement>
    const isLabel = element.localName === 'label' && control !== null
    // What is written in a label is the name of its field. A field that is not drawn at all is used by its label.
    const isName = isLabel && control.checkVisibility({ visibilityProperty: true })
    const isPointed = style.cursor === 'pointer' && !inPointer
    // A closed list of a page's own making, or a card to be dragged.
    const isOwnMaking =
      element.getAttribute('draggable') === 'true' ||
      (element.hasAttribute('tabindex') && element.tabIndex >= 0 && !element.querySelector(USABLE))
    const takesClicks = !isHidden && !silent && ((isLabel && !isName) || (!isName && (isPointed || isOwnMaking)))
    const isControl = CONTROL.test(role) || (!role && takesClicks)
    return {
      role,
      isControl,
      takesClicks,
      isTold: isControl || (role !== '' && !silent),
      silencesTexts: silent || isHidden || isName || element.ariaHidden === 'true',
    }
  }

  /** `most`: characters; what comes after them is only counted. A page may have emptied itself. */
  function read(start: Element | null, prefix: string, most: number): Outline {
    const lines: Line[] = []
    let run = ''

    /** A long text takes several lines, so that it can be read on from any of them. */
    function tell(text: string, depth: number) {
      for (let from = 0; from < text.length; ) {
        const part = text.slice(from, from + TEXT_LENGTH)
        const end = from + TEXT_LENGTH < text.length ? Math.max(part.lastIndexOf('\n'), part.lastIndexOf(' ')) + 1 : 0
        const told = part.slice(0, end || part.length)
        lines.push({ depth, text: quoted(told), isText: true, frame: 0 })
        from += told.length
      }
    }
    function flush(depth: number) {
      const text = run && names.clean(run)
      run = ''
      tell(text, depth)
    }

    /** Short things stand in one line with what they hold; what says nothing is left out. */
    function fold(
      at: number,
      { role, head, ref, isEmpty }: { role: string; head: string; ref: string; isEmpty: boolean },
    ) {
      const line = lines[at]!
      const inside = lines.slice(at + 1)
      const [first] = inside
      let kept = lines.length
      if (inside.length === 1 && first!.isText && isEmpty) {
        line.text = `${head} ${first!.text}${ref}`
        kept = at + 1
      } else if (inside.length > 0 && fitsInLine(role, inside, line.depth)) {
        const texts = inside.map(({ text }) => text.replace(CELL, '') || '""')
        line.text += ` ${texts.join(CELL.test(role) ? ' ' : ' | ')}`
        kept = at + 1
      } else if (inside.length === 0 && isEmpty && !ref && role !== 'cell') kept = at
      lines.length = kept
    }

    function walk(node: Node, depth: number, silent: boolean, inPointer: boolean) {
      if (node.nodeType === Node.TEXT_NODE && !silent) run += (node as Text).data
      if (node.nodeType !== Node.ELEMENT_NODE) return
      const element = node as HTMLElement
      if (element.localName === 'br') run += ' '
      if (UNSEEN.test(element.localName)) return
      const style = getComputedStyle(element)
      if (style.display !== 'contents' && !element.checkVisibility()) return
      tree.suspect(element)
      const { role, isControl, isTold, takesClicks, silencesTexts } = judge(element, style, silent, inPointer)
      const points = style.cursor === 'pointer'
      // The line ends of a program or a log are a part of it.
      if (!isTold && !silencesTexts && element.localName === 'pre' && !element.querySelector(USABLE)) {
        flush(depth)
        tell(textDrawn(element).trimEnd(), depth)
        return
      }
      if (!isTold) {
        const isInline = style.display.startsWith('inline') || style.display === 'contents'
        if (!isInline) flush(depth)
        for (const child of tree.childrenOf(element)) walk(child, depth, silencesTexts, points)
        if (!isInline) flush(depth)
        return
      }

      flush(depth)
      const name = role ? names.nameOf(element, role) : names.textOf(element)
      const label = role === 'heading' && /^h\d$/.test(element.localName) ? element.localName : role || 'clickable'
      const hasRef = isControl || takesClicks || PLACE.test(role) || element.tabIndex >= 0
      const ref = hasRef ? ` ${prefix}${tree.numberOf(element)}` : ''
      const value = isControl ? contentOf(element, role) : ''
      const address =
        element.localName === 'a'
          ? leadsTo(element as HTMLAnchorElement, element === start ? TEXT_LENGTH : ADDRESS_LENGTH)
          : ''
      const head = `${label}${name && ` ${quoted(name)}`}${address}${value}${statesOf(element, role)}`
      const frame = role === 'iframe' ? tree.numberOf(element) : 0
      const at = lines.push({ depth, text: head + ref, isText: false, frame }) - 1
      const isNamed = !role || names.isNamedByContent(role)
      if (!FIELD.test(element.localName) && role !== 'textbox')
        for (const child of tree.childrenOf(element)) walk(child, depth + 1, silencesTexts || isNamed, points)
      flush(depth + 1)
      fold(at, { role, head, ref, isEmpty: !name })
    }

    if (start) walk(start, 0, false, false)
    flush(0)
    let length = 0
    const tooMany = lines.findIndex(({ depth, text }) => {
      length += depth + text.length + 1
      return length > most
    })
    const told = tooMany < 0 ? lines : lines.slice(0, tooMany)
    return {
      lines: told.map(({ depth, text }) => ' '.repeat(depth) + text),
      omitted: lines.length - told.length,
      frames: told.flatMap(({ depth, frame }, after) => (frame ? [{ after, depth, number: frame }] : [])),
      suspects: tree.suspects(),
      last: tree.last(),
    }
  }

  function* elementsIn(start: Element): Generator<HTMLElement> {
    for (const child of tree.childrenOf(start)) {
      if (child.nodeType !== Node.ELEMENT_NODE) continue
      const element = child as HTMLElement
      if (UNSEEN.test(element.localName)) continue
      const isContents = () => getComputedStyle(element).display === 'contents'
      if (!element.checkVisibility() && !isContents()) continue
      tree.suspect(element)
      yield element
      yield* elementsIn(element)
    }
  }

  /** Elements with a role and a name. */
  function targets(most: number, wanted?: { role: string; name: string }): FoundTargets {
    const found: FoundTargets['found'] = []
    for (const element of document.documentElement ? elementsIn(document.documentElement) : []) {
      if (found.length >= most) break
      const role = names.roleOf(element)
      if (role === 'iframe') found.push({ frame: tree.numberOf(element) })
      if (!role || (wanted && role !== wanted.role) || !element.checkVisibility({ visibilityProperty: true })) continue
      const name = names.nameOf(element, role)
      if (name && (!wanted || name === wanted.name)) found.push({ role, name, number: tree.numberOf(element) })
    }
    return { found, suspects: tree.suspects(), last: tree.last() }
  }

  /** The document and all shadow roots in it. */
  function roots(root: Document | ShadowRoot): (Document | ShadowRoot)[] {
    const inner = [...root.querySelectorAll('*')].flatMap((element) => {
      tree.suspect(element)
      return tree.rootOf(element) ?? []
    })
    return [root, ...inner.flatMap(roots)]
  }
  const lower = (text: string) => names.clean(text).toLowerCase()
  const shows = (element: Element, text: string) => lower(textDrawn(element)).includes(text)
  const isLetter = (letter = '') => /[\p{L}\d]/u.test(letter)
  /** "Заказ 1" is not written in "Заказ 10". */
  function showsWords(element: Element, words: string): boolean {
    const text = lower(textDrawn(element))
    for (let at = text.indexOf(words); at >= 0; at = text.indexOf(words, at + 1))
      if (!isLetter(text[at - 1]) && !isLetter(text[at + words.length])) return true
    return false
  }
  const elementsOf = (element: Element) =>
    [...tree.childrenOf(element)].filter((child): child is Element => child.nodeType === Node.ELEMENT_NODE)

  /** The innermost elements in which the text is written. */
  function writtenAt(element: Element, text: string, isWritten = shows): Element[] {
    const inner = elementsOf(element).flatMap((child) =>
      isWritten(child, text) ? writtenAt(child, text, isWritten) : [],
    )
    return inner.length > 0 ? inner : [element]
  }

  /** Those that stand nearest to a text, but in no other row than it. */
  function nearest(elements: Element[], page: Element, text: string): Element[] {
    /** Whatever the text lies in, and whether a row of its own lies between. */
    const around = new Map<Element, boolean>()
    const isWritten = showsWords(page, text) ? showsWords : shows
    for (const place of isWritten(page, text) ? writtenAt(page, text, isWritten) : []) {
      let inRow = false
      for (let each: Element | null = place; each; each = tree.parentOf(each)) {
        around.set(each, inRow || around.get(each) === true)
        inRow ||= each.matches(ROW)
      }
    }
    const steps = (element: Element) => {
      let count = 0
      let each: Element | null = element
      for (; each && !around.has(each); each = tree.parentOf(each)) count++
      return each && !around.get(each) ? count : Number.POSITIVE_INFINITY
    }
    const counted = elements.map((element) => ({ element, count: steps(element) }))
    const least = Math.min(...counted.map(({ count }) => count))
    return counted.flatMap(({ element, count }) => (Number.isFinite(least) && count === least ? element : []))
  }

  /** `around`: a text that stands near it, such as that of the same row. */
  function named(text: string, around: string, most: number): FoundText[] {
    const wanted = lower(text)
    const page = document.body ?? document.documentElement
    if (!page) return []
    const controls = [...elementsIn(page)].filter((element) => {
      const role = names.roleOf(element)
      return CONTROL.test(role) && lower(names.nameOf(element, role)) === wanted
    })
    const written = controls.length > 0 || !shows(page, wanted) ? controls : writtenAt(page, wanted)
    const exact = written.filter((element) => lower(textDrawn(element)) === wanted)
    const found = controls.length === 0 && exact.length > 0 ? exact : written
    return (around ? nearest(found, page, lower(around)) : found).slice(0, most).map((element) => ({
      number: tree.numberOf(element),
      around: names.textOf(tree.parentOf(element) ?? element, 80),
    }))
  }

  /** `beyondTyped`: what the driver has typed stands in its field whatever the page does with it, and doesn't count. */
  function isWrittenIn(root: Document | ShadowRoot, text: string, beyondTyped: boolean): boolean {
    const isGiven = (element: Element) => beyondTyped && lower(tree.given.get(element) ?? '').includes(text)
    // Fields that grow with their text keep a hidden copy of themselves.
    const isCopy = (field: Element) => beyondTyped && !field.checkVisibility({ visibilityProperty: true })
    const times = (elements: Element[]) =>
      elements.reduce((sum, element) => sum + lower(textDrawn(element)).split(text).length - 1, 0)
    const editors = [...root.querySelectorAll<HTMLElement>('*')].filter(
      (element) => isGiven(element) && element.isContentEditable && element.checkVisibility(),
    )
    if (times([...root.children]) > times(editors)) return true
    return [...root.querySelectorAll<HTMLInputElement>('input:not([type=password]),textarea')].some(
      (field) => lower(field.value).includes(text) && !isGiven(field) && !isCopy(field),
    )
  }

  return {
    read,
    targets,
    named: (text: string, around: string, most: number) => ({
      found: named(text, around, most),
      suspects: tree.suspects(),
      last: tree.last(),
    }),
    /** In the texts that are drawn, and in fields. */
    hasText(wanted: string, beyondTyped: boolean) {
      const needle = lower(wanted)
      const found = roots(document).some((root) => isWrittenIn(root, needle, beyondTyped))
      return { found, suspects: tree.suspects() }
    },
    frames: (): number[] =>
      roots(document).flatMap((root) => [...root.querySelectorAll('iframe,frame')].map(tree.numberOf)),
  }
}

export type Outlines = ReturnType<typeof outlines>
