// The functions of this file run in an isolated world of an application page: none refers to anything outside itself.

import type { openMenu } from '../../windows/menu.in-page.ts'
import type { Display, HumanInput, MouseInput, Picker } from './messages.ts'

type Post = (input: HumanInput) => void

/** A request waits until there is a new picture, so a page that falls behind gets fewer pictures, not late ones. */
export function drawPictures(canvas: HTMLCanvasElement, address: string, signal: AbortSignal): void {
  const context = canvas.getContext('bitmaprenderer', { alpha: false })
  const ask = () => fetch(address, { signal }).then((response) => (response.ok ? response.blob() : undefined))
  const draw = async () => {
    for (let coming = ask(); ; ) {
      const bytes = await coming
      if (!bytes) return
      coming = ask()
      coming.catch(() => {})
      const picture = await createImageBitmap(bytes)
      // While the surface is resized, a picture of the old size is cut, not stretched.
      const scale = Number(/scale=([\d.]+)/.exec(bytes.type)?.[1] ?? 1)
      canvas.style.width = `${picture.width / scale}px`
      canvas.style.height = `${picture.height / scale}px`
      context?.transferFromImageBitmap(picture)
    }
  }
  draw().catch((error) => signal.aborted || console.error('[web view]', error))
}

/**
 * `field` is a hidden text field, which input methods and dead keys need. `menuKey` may take a key first. Call what it
 * returns when the surface has moved.
 */
export function takeInput(
  inner: Window,
  field: HTMLTextAreaElement,
  post: Post,
  menuKey: (key: string) => boolean,
  ended: AbortSignal,
) {
  const root = inner.document.documentElement
  const modifiersOf = (event: MouseEvent) =>
    +event.altKey + 2 * +event.ctrlKey + 4 * +event.metaKey + 8 * +event.shiftKey
  const mouse = (type: MouseInput['type'], event: MouseEvent, more?: Partial<MouseInput>) => {
    const { clientX: x, clientY: y, button, buttons, detail: clickCount } = event
    post({ mouse: { type, x, y, button, buttons, clickCount, modifiers: modifiersOf(event), ...more } })
  }
  const take = <E extends keyof HTMLElementEventMap>(type: E, listener?: (event: HTMLElementEventMap[E]) => void) =>
    root.addEventListener(
      type,
      (event) => {
        event.preventDefault()
        listener?.(event)
      },
      { passive: false },
    )

  /** Who clicks has decided to before that, and within this distance his hand is at rest. */
  const [SEEN_MS, REST_PX] = [700, 10]
  /** Places on the screen, since those in the surface move with it. */
  let pointer = { x: 0, y: 0 }
  let moved = { ...pointer, at: Number.NEGATIVE_INFINITY }
  /** The button whose press the page has not heard of. */
  let stray: number | undefined
  const follow = ({ screenX: x, screenY: y }: MouseEvent) => {
    pointer = { x, y }
  }
  // A strip may go with a click on it, and the surface come under the second one of a double click.
  addEventListener('pointermove', follow, { capture: true, passive: true, signal: ended })

  take('mousedown', (event) => {
    follow(event)
    const isAtRest = Math.hypot(pointer.x - moved.x, pointer.y - moved.y) <= REST_PX
    stray = isAtRest && event.timeStamp - moved.at < SEEN_MS ? event.button : undefined
    // Meant for what lay there a moment ago.
    if (stray !== undefined) return
    // The list of an input method opens beside the field.
    field.style.translate = `${event.clientX}px ${event.clientY}px`
    field.focus({ preventScroll: true })
    mouse('mousePressed', event)
  })
  take('mouseup', (event) => event.button === stray || mouse('mouseReleased', event))
  take('mousemove', (event) => {
    follow(event)
    // A page that draws would begin a line.
    mouse('mouseMoved', event, stray === undefined ? {} : { buttons: 0 })
  })
  take('mouseleave', (event) => event.buttons || mouse('mouseMoved', event, { x: -1, y: -1 }))
  take('wheel', (event) => mouse('mouseWheel', event, { deltaX: event.deltaX, deltaY: event.deltaY }))
  for (const type of ['contextmenu', 'auxclick', 'dragover', 'paste'] as const) take(type)

  const isMac = /Mac/.test(navigator.platform)
  /** The desktop closes, hides or minimises the window with it, unless a page takes it. */
  const isForWindow = ({ key, code, altKey, ctrlKey, metaKey, shiftKey }: KeyboardEvent) =>
    !ctrlKey &&
    !shiftKey &&
    (isMac ? metaKey && !altKey && /^Key[QHM]$/.test(code) : altKey && !metaKey && key === 'F4')

  /** The keys that are down since they were pressed here. One that led here from elsewhere says nothing to the page. */
  const pressed = new Set<string>()
  inner.addEventListener('blur', () => pressed.clear())
  for (const type of ['down', 'up'] as const) {
    root.addEventListener(`key${type}`, (event) => {
      if (event.isComposing || event.keyCode === 229 || event.key === 'Dead' || isForWindow(event)) return
      event.preventDefault()
      if (type === 'down' && menuKey(event.key)) return
      if (event.repeat && !pressed.has(event.code)) return
      if (type === 'down') pressed.add(event.code)
      else pressed.delete(event.code)
      const { key, code, keyCode, location, repeat, ctrlKey: ctrl, altKey: alt, shiftKey: shift, metaKey: meta } = event
      const types = event.getModifierState('AltGraph') || !(ctrl || meta || (alt && !isMac))
      const character = key === 'Enter' ? '\r' : [...key].length === 1 ? key : ''
      post({
        key: { type, key, code, keyCode, location, repeat, ctrl, alt, shift, meta, text: types ? character : '' },
      })
    })
  }
  field.addEventListener('compositionupdate', ({ data }) => post({ compose: data }))
  field.addEventListener('compositionend', ({ data }) => {
    post(data ? { insert: data } : { compose: '' })
    field.value = ''
  })
  field.addEventListener('beforeinput', (event) => {
    if (event.isComposing) return
    event.preventDefault()
    if (event.data) post({ insert: event.data })
  })

  return () => {
    moved = { ...pointer, at: inner.performance.now() }
  }
}

/** An unseen control of the same kind in the same place, whose pop-up the window's browser draws. */
export function controlFor(owner: Document, picker: Picker): HTMLSelectElement | HTMLInputElement {
  const control = owner.createElement(picker.type === 'select' ? 'select' : 'input')
  if (picker.type === 'select') {
    let parent: HTMLElement = control
    for (const [index, { label, group, disabled }] of picker.options.entries()) {
      if (group !== (picker.options[index - 1]?.group ?? '')) {
        parent = group ? control.appendChild(Object.assign(owner.createElement('optgroup'), { label: group })) : control
      }
      parent.append(Object.assign(owner.createElement('option'), { text: label, value: String(index), disabled }))
    }
  } else Object.assign(control, { type: picker.type, min: picker.min, max: picker.max })
  control.value = picker.value
  const { x, y, width, height } = picker.place
  control.style.cssText = `position:fixed;left:${x}px;top:${y}px;width:${width}px;height:${height}px;opacity:0;pointer-events:none`
  return control
}

interface Parts {
  drawPictures: typeof drawPictures
  takeInput: typeof takeInput
  openMenu: typeof openMenu
  controlFor: typeof controlFor
}

/** The surface is a frame of its own: none of its keys and clicks reaches a listener of the application's page. */
export function createDisplay(address: string, post: Post, parts: Parts): Display {
  const frame = document.body.appendChild(document.createElement('iframe'))
  frame.title = 'Веб-страница'
  frame.style.cssText =
    'position:fixed;z-index:var(--z-web-page);border:0;visibility:hidden;color-scheme:light;background:#fff'
  const inner = frame.contentWindow!
  const { body, documentElement: root } = inner.document
  root.style.cssText = 'height:100%;overflow:hidden'
  body.style.margin = '0'
  const canvas = body.appendChild(inner.document.createElement('canvas'))
  canvas.style.cssText = 'display:block;width:0'
  const field = body.appendChild(inner.document.createElement('textarea'))
  field.style.cssText = 'position:fixed;left:0;top:0;width:1px;height:16px;opacity:0;pointer-events:none'
  field.ariaLabel = frame.title

  const ended = new AbortController()
  let menu: ReturnType<typeof openMenu> | undefined
  /** Ends the question that is open. */
  let cancel = () => {}
  let returnTo: Element | null = null
  /** What has the keyboard while the surface is hidden, and gives it back unless the user leads it elsewhere. */
  let heir: Element | null = null
  /** Where the surface lies while it is shown. */
  let corner: { x: number; y: number } | undefined

  parts.drawPictures(canvas, address, ended.signal)
  const menuKey = (key: string) => {
    const open = menu
    open?.key(key)
    return open !== undefined
  }
  const noteMove = parts.takeInput(inner, field, post, menuKey, ended.signal)
  for (const type of ['focus', 'blur']) {
    inner.addEventListener(type, () => {
      if (type === 'focus') field.focus({ preventScroll: true })
      else menu?.close()
      post({ focused: type === 'focus' })
      // The page hears nothing of its window's focus while a frame has the keyboard.
      setTimeout(() => document.activeElement === frame && dispatchEvent(new Event(type)))
    })
  }
  // The page learns that the user types or presses something, not which letters.
  const tellKey = ({ key, shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent) => {
    const told = /^\S$/u.test(key) ? '*' : key
    dispatchEvent(new KeyboardEvent('webkey', { key: told, shiftKey, ctrlKey, altKey, metaKey }))
  }
  inner.addEventListener('keydown', tellKey, true)
  inner.addEventListener('pointerdown', () => dispatchEvent(new Event('webpress')), true)
  root.addEventListener('drop', (event) => {
    event.preventDefault()
    display.files = [...(event.dataTransfer?.files ?? [])]
    const text = event.dataTransfer?.getData('text/plain') ?? ''
    post({ drop: { x: event.clientX, y: event.clientY, text, files: display.files.length } })
  })

  /** Whether the user chose something in the control's pop-up. */
  const askWith = (control: HTMLSelectElement | HTMLInputElement) =>
    new Promise<boolean>((resolve) => {
      cancel()
      const end = (chosen: boolean) => {
        cancel = () => {}
        if (inner.document.activeElement === control) field.focus({ preventScroll: true })
        control.remove()
        resolve(chosen)
      }
      cancel = () => end(false)
      control.onchange = () => end(true)
      control.oncancel = () => end(false)
      // A pop-up opens at the corner unless its control has been laid out.
      body.appendChild(control).getBoundingClientRect()
      control.showPicker()
    })

  async function choose(how: Partial<HTMLInputElement>): Promise<File[]> {
    const control = inner.document.createElement('input')
    Object.assign(control, { type: 'file', hidden: true, ...how })
    display.files = (await askWith(control)) ? [...(control.files ?? [])] : []
    return display.files
  }

  const display: Display = {
    files: [],
    place(place) {
      const { x = 0, y = 0, width = 0, height = 0 } = place ?? {}
      // As when a strip comes or goes above the page.
      if (place && corner && Math.hypot(x - corner.x, y - corner.y) >= 1) noteMove()
      corner = place && { x, y }
      if (place)
        Object.assign(frame.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` })
      else if (document.activeElement === frame) {
        display.focus(false)
        heir = document.activeElement
      }
      frame.style.visibility = place ? 'visible' : 'hidden'
      if (!place || !heir) return
      if (document.activeElement === heir || document.activeElement === document.body) display.focus(true)
      heir = null
    },
    remove() {
      ended.abort()
      display.focus(false)
      cancel()
      frame.remove()
    },
    focus(on) {
      const has = document.activeElement === frame
      if (on && frame.style.visibility === 'hidden') {
        heir = document.activeElement
        return
      }
      if (on && !has) returnTo = document.activeElement
      if (on) return field.focus({ preventScroll: true })
      if (!has) return
      frame.blur()
      window.focus()
      if (returnTo instanceof HTMLElement && !returnTo.matches('input, textarea'))
        returnTo.focus({ preventScroll: true })
      returnTo = null
    },
    hover(cursor, title) {
      root.style.cursor = cursor
      root.title = title
    },
    menu: (items, at) =>
      new Promise((resolve) => {
        menu?.close()
        const { x, y } = frame.getBoundingClientRect()
        menu = parts.openMenu(items, { x: x + at.x, y: y + at.y }, (index) => {
          menu = undefined
          resolve(index)
        })
      }),
    async pick(picker) {
      const control = parts.controlFor(inner.document, picker)
      return (await askWith(control)) ? control.value : undefined
    },
    chooseFiles: async (multiple, accept) => (await choose({ multiple, accept })).length,
    async chooseFolder() {
      const [first] = await choose({ webkitdirectory: true })
      return first ? first.webkitRelativePath.split('/').length - 1 : 0
    },
  }
  return display
}
