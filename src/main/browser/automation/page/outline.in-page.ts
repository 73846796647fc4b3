import type { FoundTargets, FoundText, Outline } from './messages.ts'
import type { AccessibleNames } from './names.in-page.ts'
import type { ComposedTree } from './tree.in-page.ts'

/** Writes a page down in short lines for a reader who cannot see it. It must not refer to anything outside itself. */
export function outlines(tree: ComposedTree, names: AccessibleNames) {
  const TEXT_LENGTH = 10_000
  const ENTRY_LENGTH = 160
  const OPTIONS = 12
  const UNSEEN = /^(?:script|style|noscript|template|head|link|meta|title|source|track|datalist|param|br|wbr|hr)$/
  /** Elements whose content is their value. */
  const FIELD = /^(?:input|select|textarea|iframe|video|audio|canvas)$/
  /** Roles of elements that a user can do something with. */
  const CONTROL =
    /^(?:button|link|textbox|searchbox|checkbox|radio|combobox|listbox|option|switch|slider|spinbutton|tab|menuitem|menuitemcheckbox|menuitemradio|treeitem|iframe|canvas|video|audio|embed)$/
  /** A place worth naming, to scroll to it or to read it alone. */
  const PLACE = /^(?:dialog|alertdialog|img|region|form|table|main|navigation|grid|tree|article)$/

  const ROW = 'tr,li,article,[role=row],[role=listitem]'
  const USABLE = 'a[href],button,input,select,textarea,[tabindex]'

  interface Line {
    depth: number
    text: string
    isText: boolean
    /** An element that is a frame. */
    frame: number
  }

  /** With its line ends, and without what is hidden. */
  // biome-ignore lint/performance/useDomNodeTextContent: the DOM's own text has neither
  const textDrawn = (element: Element) => (element as HTMLElement).innerText ?? ''
  const quoted = (text: string) => JSON.stringify(text)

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

  /** A row of a table, or a short entry of a list. */
  function fitsInLine(role: string, inside: Line[], depth: number): boolean {
    if (role !== 'row' && role !== 'listitem') return false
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

  /** `most`: characters; what comes after them is only counted. */
  function read(start: Element, prefix: string, most: number): Outline {
    const lines: Line[] = []
    let run = ''

    function flush(depth: number) {
      const text = run && names.clean(run)
      run = ''
      if (text) lines.push({ depth, text: quoted(names.cut(text, TEXT_LENGTH)), isText: true, frame: 0 })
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
        line.text += ` ${inside.map(({ text }) => text.replace(/^cell ?/, '') || '""').join(' | ')}`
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
        const text = names.cut(textDrawn(element).trimEnd(), TEXT_LENGTH)
        if (text) lines.push({ depth, text: quoted(text), isText: true, frame: 0 })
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
      const head = `${label}${name && ` ${quoted(name)}`}${value}${statesOf(element, role)}`
      const frame = role === 'iframe' ? tree.numberOf(element) : 0
      const at = lines.push({ depth, text: head + ref, isText: false, frame }) - 1
      const isNamed = !role || names.isNamedByContent(role)
      if (!FIELD.test(element.localName) && role !== 'textbox')
        for (const child of tree.childrenOf(element)) walk(child, depth + 1, silencesTexts || isNamed, points)
      flush(depth + 1)
      fold(at, { role, head, ref, isEmpty: !name })
    }

    walk(start, 0, false, false)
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
    for (const element of elementsIn(document.documentElement)) {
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
  const elementsOf = (element: Element) =>
    [...tree.childrenOf(element)].filter((child): child is Element => child.nodeType === Node.ELEMENT_NODE)

  /** The innermost elements in which the text is written. */
  function writtenAt(element: Element, text: string): Element[] {
    const inner = elementsOf(element).flatMap((child) => (shows(child, text) ? writtenAt(child, text) : []))
    return inner.length > 0 ? inner : [element]
  }

  /** `around`: a text that stands near it, such as that of the same row. */
  function named(text: string, around: string, most: number): FoundText[] {
    const wanted = lower(text)
    const controls = [...elementsIn(document.documentElement)].filter((element) => {
      const role = names.roleOf(element)
      return CONTROL.test(role) && lower(names.nameOf(element, role)) === wanted
    })
    const written = controls.length > 0 || !shows(document.body, wanted) ? controls : writtenAt(document.body, wanted)
    const exact = written.filter((element) => lower(textDrawn(element)) === wanted)
    let found = controls.length === 0 && exact.length > 0 ? exact : written
    if (around) {
      const near = lower(around)
      const known = new Map<Element, boolean>()
      const isNear = (element: Element): boolean => {
        const is = known.get(element) ?? shows(element, near)
        known.set(element, is)
        return is
      }
      /** Without end where that text is nowhere, or stands in another row. */
      const steps = (element: Element) => {
        let count = 0
        let each: Element | null = element
        for (; each && !isNear(each); each = tree.parentOf(each)) count++
        return each && ![...each.querySelectorAll(ROW)].some(isNear) ? count : Number.POSITIVE_INFINITY
      }
      const least = Math.min(...found.map(steps))
      found = found.filter((element) => Number.isFinite(least) && steps(element) === least)
    }
    return found.slice(0, most).map((element) => ({
      number: tree.numberOf(element),
      around: names.textOf(tree.parentOf(element) ?? element, 80),
    }))
  }

  const writtenIn = (root: Document | ShadowRoot) => [
    ...[...root.children].map((element) => textDrawn(element)),
    ...[...root.querySelectorAll<HTMLInputElement>('input:not([type=password]),textarea')].map(({ value }) => value),
  ]

  return {
    read,
    targets,
    named: (text: string, around: string, most: number) => ({
      found: named(text, around, most),
      suspects: tree.suspects(),
      last: tree.last(),
    }),
    /** In the texts that are drawn, and in fields. */
    hasText(wanted: string) {
      const needle = lower(wanted)
      const found = roots(document).some((root) => writtenIn(root).some((text) => lower(text).includes(needle)))
      return { found, suspects: tree.suspects() }
    },
    frames: (): number[] =>
      roots(document).flatMap((root) => [...root.querySelectorAll('iframe,frame')].map(tree.numberOf)),
  }
}

export type Outlines = ReturnType<typeof outlines>
