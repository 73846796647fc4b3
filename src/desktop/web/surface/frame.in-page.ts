// The functions of this file run in an isolated world of every frame of a web page: none refers to anything outside itself.

import type { FrameFinder, FrameReport, FrameTools, Picker } from './messages.ts'

declare const yeltoPost: (text: string) => void

/** Reports what the picture cannot show: the pointer's shape, tooltips, menus and the pop-ups of controls. */
export function watchPointer(): FrameTools {
  const post = (report: FrameReport) => yeltoPost(JSON.stringify(report))
  const PICKED_TYPES = ['date', 'time', 'datetime-local', 'month', 'week', 'color']
  /** The width of the button at the end of a date field. */
  const BUTTON_WIDTH = 28
  let pointer = { x: 0, y: 0 }
  let lastHover = ''
  let picking: HTMLSelectElement | HTMLInputElement | undefined
  /** The values of the suggestions that are shown for a text field. */
  let suggested: string[] | undefined
  let clicked: Element | undefined

  const elementsOf = (event: Event) => event.composedPath().filter((node) => node instanceof Element)
  const isField = (element?: Element): element is HTMLInputElement | HTMLTextAreaElement =>
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && (element.selectionStart !== null || /email|number/.test(element.type)))
  const isEditable = (element?: Element) =>
    isField(element)
      ? !element.readOnly && !element.disabled
      : element instanceof HTMLElement && element.isContentEditable

  /** Runs after the page's own listeners, also when one of them stops the event; not when one prevented its default. */
  function unlessTaken<E extends keyof WindowEventMap>(type: E, act: (event: WindowEventMap[E]) => void) {
    const prepare = (event: WindowEventMap[E]) => {
      if (!event.isTrusted) return
      const over = new AbortController()
      const last = ({ currentTarget }: Event) => {
        if (!event.cancelBubble && currentTarget !== window) return
        over.abort()
        if (!event.defaultPrevented) act(event)
      }
      for (const node of event.composedPath()) node.addEventListener(type, last, { signal: over.signal })
      setTimeout(() => over.abort())
    }
    addEventListener(type, prepare, true)
  }

  function isOverText({ clientX: x, clientY: y }: MouseEvent): boolean {
    const range = document.caretRangeFromPoint(x, y)
    if (range?.startContainer.nodeType !== Node.TEXT_NODE) return false
    range.selectNodeContents(range.startContainer)
    return [...range.getClientRects()].some(
      ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
    )
  }

  function hover(event: MouseEvent) {
    const path = elementsOf(event)
    if (!event.isTrusted || !path[0]) return
    pointer = { x: event.clientX, y: event.clientY }
    const style = getComputedStyle(path[0])
    // Of a list of pictures, only the keyword at its end.
    const named = /[\w-]+$/.exec(style.cursor)?.[0] ?? 'auto'
    const text = named === 'auto' && (isEditable(path[0]) || (style.userSelect !== 'none' && isOverText(event)))
    const title = path.find((element) => element.hasAttribute('title'))?.getAttribute('title') ?? ''
    const shown = { cursor: text ? 'text' : named.replace('auto', 'default'), title: title.slice(0, 1000) }
    if (JSON.stringify(shown) !== lastHover || event.type === 'mouseover') post({ hover: shown })
    lastHover = JSON.stringify(shown)
  }
  for (const type of ['mousemove', 'mouseover'] as const) addEventListener(type, hover, true)

  unlessTaken('contextmenu', (event) => {
    event.preventDefault()
    const path = elementsOf(event)
    const [target] = path
    const media = target instanceof HTMLImageElement || target instanceof HTMLMediaElement ? target : undefined
    const secret = target instanceof HTMLInputElement && target.type === 'password'
    const selectionText = secret ? '' : String(getSelection() ?? '').slice(0, 10_000)
    const editable = isEditable(target)
    clicked = target
    post({
      menu: {
        linkURL: path.find((element) => element instanceof HTMLAnchorElement)?.href ?? '',
        srcURL: media?.currentSrc ?? '',
        mediaType:
          media instanceof HTMLImageElement ? 'image' : ((media?.localName as 'video' | 'audio' | undefined) ?? 'none'),
        selectionText,
        isEditable: editable,
        editFlags: {
          canUndo: document.queryCommandEnabled('undo'),
          canRedo: document.queryCommandEnabled('redo'),
          canCut: editable && selectionText !== '',
          canCopy: selectionText !== '',
          canPaste: editable,
        },
      },
    })
  })

  unlessTaken('mouseup', ({ button }) => button >= 3 && post({ go: button === 3 ? 'goBack' : 'goForward' }))

  /** A data list's entries that fit what is typed; all entries when none does. */
  function suggestionsFor({ list, value }: HTMLInputElement): string[] {
    const all = [...(list?.options ?? [])].filter(({ disabled }) => !disabled).map((option) => option.value)
    const fitting = all.filter((each) => each !== value && each.toLowerCase().includes(value.toLowerCase()))
    return fitting.length > 0 ? fitting : all
  }

  function pickerOf(control: HTMLSelectElement | HTMLInputElement): Picker {
    const { x, y, width, height } = control.getBoundingClientRect()
    const from = window === top ? { x: 0, y: 0 } : pointer
    const place = { x: x - from.x, y: y - from.y, width, height }
    suggested = isField(control) ? suggestionsFor(control) : undefined
    if (suggested) {
      return {
        type: 'select',
        place,
        value: '',
        options: suggested.map((label) => ({ label, group: '', disabled: false })),
      }
    }
    if (control instanceof HTMLInputElement) {
      return { type: control.type as 'date', place, value: control.value, min: control.min, max: control.max }
    }
    const options = [...control.options].map((option) => ({
      label: option.label,
      group: option.closest('optgroup')?.label ?? '',
      disabled: option.matches(':disabled') || Boolean(option.hidden),
    }))
    return { type: 'select', place, value: String(control.selectedIndex), options }
  }

  const listOf = ([target]: Element[]) =>
    target instanceof HTMLSelectElement && !target.multiple && target.size <= 1 ? target : undefined
  const suggests = (element?: Element) =>
    element instanceof HTMLInputElement && isField(element) && Boolean(element.list?.options.length)
  const pickedInputOf = ([target]: Element[]) =>
    target instanceof HTMLInputElement && (PICKED_TYPES.includes(target.type) || suggests(target)) && !target.readOnly
      ? target
      : undefined

  function pick(event: Event, control: typeof picking) {
    if (!control || control.disabled) return
    event.preventDefault()
    control.focus()
    picking = control
    post({ picker: pickerOf(control) })
  }
  unlessTaken('mousedown', (event) => event.button === 0 && pick(event, listOf(elementsOf(event))))
  unlessTaken('click', (event) => {
    const input = pickedInputOf(elementsOf(event))
    if (input?.type === 'color' || event.clientX > (input?.getBoundingClientRect().right ?? 0) - BUTTON_WIDTH)
      pick(event, input)
  })
  unlessTaken('keydown', (event) => {
    const path = elementsOf(event)
    const opens =
      event.key === (suggests(path[0]) ? 'ArrowDown' : ' ') ||
      event.key === 'F4' ||
      (event.altKey && /^Arrow(Up|Down)$/.test(event.key))
    if (opens || event.key === 'Enter') pick(event, listOf(path) ?? (opens ? pickedInputOf(path) : undefined))
  })

  const KEPT_KEYS = 5000
  const keys: number[] = []
  let mark = { number: 0, at: 0 }
  for (const type of ['keydown', 'keyup'] as const)
    addEventListener(
      type,
      ({ key, keyCode, timeStamp }) => {
        const at = performance.timeOrigin + timeStamp
        keys.push(at)
        if (window !== top) post({ read: at })
        if (key === 'Unidentified') mark = { number: keyCode, at }
        if (keys.length > KEPT_KEYS) keys.shift()
      },
      true,
    )

  return {
    readKeys: () => ({ since: performance.timeOrigin, times: keys, mark }),
    isWriting() {
      let focused = document.activeElement
      while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement
      return document.hasFocus() && isEditable(focused ?? undefined)
    },
    picked(value) {
      if (picking instanceof HTMLSelectElement) picking.selectedIndex = Number(value)
      else if (picking) picking.value = suggested?.[Number(value)] ?? value
      for (const type of ['input', 'change'])
        picking?.dispatchEvent(new Event(type, { bubbles: true, composed: type === 'input' }))
    },
    clicked: () => clicked,
    imagePng() {
      const image = clicked
      if (!(image instanceof HTMLImageElement)) return ''
      const canvas = Object.assign(document.createElement('canvas'), {
        width: image.naturalWidth,
        height: image.naturalHeight,
      })
      try {
        canvas.getContext('2d')?.drawImage(image, 0, 0)
        return canvas.toDataURL().split(',')[1] ?? ''
      } catch {
        return '' // the picture comes from another site
      }
    },
  }
}

/** Finds text as the eye does: across inline elements, and only where it is shown. */
export function createFinder(): FrameFinder {
  const MOST = 10_000
  let sheet: CSSStyleSheet | undefined
  let matches: Range[] = []
  let chosen: Range | undefined

  function shownText() {
    const pieces: { node: Text; start: number }[] = []
    let whole = ''
    const walk = (node: Node) => {
      if (node instanceof Text) {
        pieces.push({ node, start: whole.length })
        whole += node.data
      }
      if (!(node instanceof Element) || node instanceof HTMLTextAreaElement || node instanceof HTMLSelectElement) return
      const { display } = getComputedStyle(node)
      if (display !== 'contents' && !node.checkVisibility({ visibilityProperty: true })) return
      // No match goes over the border of a block.
      const border = /^(inline|contents)$/.test(display) && node.localName !== 'br' ? '' : '\0'
      const slotted = node instanceof HTMLSlotElement ? node.assignedNodes() : []
      whole += border
      for (const child of slotted.length > 0 ? slotted : (node.shadowRoot ?? node).childNodes) walk(child)
      whole += border
    }
    if (document.body) walk(document.body)
    return { pieces, whole }
  }

  function mark(name: string, ranges: Range[]) {
    if (ranges.length > 0) CSS.highlights.set(name, new Highlight(...ranges))
    else CSS.highlights.delete(name)
  }

  return {
    search(text) {
      sheet ??= new CSSStyleSheet()
      sheet.replaceSync(
        '::highlight(found){color:#000;background:#ff0}::highlight(found-now){color:#000;background:#ff9632}',
      )
      if (!document.adoptedStyleSheets.includes(sheet))
        document.adoptedStyleSheets = [...document.adoptedStyleSheets, sheet]
      const { pieces, whole } = shownText()
      const pattern = new RegExp(text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replace(/\s+/g, '\\s+'), 'giu')
      let at = 0
      const placeOf = (offset: number, isEnd: boolean): [Text, number] => {
        while ((pieces[at + 1]?.start ?? Number.POSITIVE_INFINITY) <= offset - +isEnd) at++
        const { node, start } = pieces[at]!
        return [node, offset - start]
      }
      matches = []
      for (const { index, 0: found } of whole.matchAll(pattern)) {
        const range = new Range()
        range.setStart(...placeOf(index, false))
        range.setEnd(...placeOf(index + found.length, true))
        if (matches.push(range) === MOST) break
      }
      mark('found', matches)
      return matches.length
    },
    choose(index) {
      chosen = matches[index]
      mark('found-now', chosen ? [chosen] : [])
      if (!chosen) return
      const isInSight = ({ top, bottom }: DOMRect) => top >= 0 && bottom <= innerHeight
      const block = isInSight(chosen.getBoundingClientRect()) ? 'nearest' : 'center'
      chosen.startContainer.parentElement?.scrollIntoView({ block, behavior: 'instant' })
      // The element may be higher than the window.
      const place = chosen.getBoundingClientRect()
      if (!isInSight(place)) scrollBy({ top: place.top - innerHeight / 2, behavior: 'instant' })
    },
    stop(keepSelection) {
      if (chosen) getSelection()?.removeAllRanges()
      if (chosen && keepSelection) getSelection()?.addRange(chosen)
      matches = []
      chosen = undefined
      mark('found', [])
      mark('found-now', [])
    },
  }
}
