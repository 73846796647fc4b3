import type { openMenu } from './menu.in-page.ts'

export type EditCommand = 'cut' | 'copy' | 'paste'

/**
 * What the right mouse button offers in texts, in place of the browser's menu. A view that has a menu of its own there
 * takes the event. Runs in the page, before the page's own scripts: it must not refer to anything outside itself.
 */
export function offerEditing(open: typeof openMenu, edit: (command: EditCommand) => void): void {
  const fields =
    'textarea, input:not([type="checkbox"], [type="radio"], [type="range"], [type="color"], [type="file"]), [contenteditable="true"]'
  let menu: ReturnType<typeof openMenu> | undefined

  function commandsOf(field: HTMLElement) {
    const isText = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
    const isSelected = isText ? field.selectionStart !== field.selectionEnd : !getSelection()?.isCollapsed
    const mayCopy = isSelected && !(isText && field.type === 'password')
    const mayWrite = !(isText && field.readOnly)
    return [
      { label: 'Вырезать', enabled: mayCopy && mayWrite, run: () => edit('cut') },
      { label: 'Копировать', enabled: mayCopy, run: () => edit('copy') },
      { label: 'Вставить', enabled: mayWrite, run: () => edit('paste') },
    ]
  }

  function offer(event: MouseEvent, target: EventTarget | undefined) {
    if (event.defaultPrevented || !(target instanceof Element)) return
    const field = target.closest<HTMLElement>(fields)
    const address = target.closest('a')?.getAttribute('href')
    const selection = getSelection()
    const isOnSelection = !selection?.isCollapsed && selection?.containsNode(target, true) && !target.closest('button')
    field?.focus({ preventScroll: true })
    const items = [
      ...(field ? commandsOf(field) : []),
      ...(!field && isOnSelection ? [{ label: 'Копировать', enabled: true, run: () => edit('copy') }] : []),
      ...(address
        ? [{ label: 'Копировать адрес ссылки', enabled: true, run: () => navigator.clipboard.writeText(address) }]
        : []),
    ]
    if (items.length === 0) return
    menu?.close()
    menu = open(items, { x: event.clientX, y: event.clientY }, (index) => {
      menu = undefined
      // The field may have gone meanwhile, and another one have the keyboard.
      if (index !== undefined && (!field || field === document.activeElement)) items[index]?.run()
    })
  }
  // Dialogs keep their events from the view below them, and so from the window. Whether a view takes one shows later.
  const hear = (event: MouseEvent) => {
    const [target] = event.composedPath()
    setTimeout(offer, 0, event, target)
  }
  addEventListener('contextmenu', hear, true)

  addEventListener(
    'keydown',
    (event) => {
      if (!menu) return
      if (!/^(Arrow(Up|Down)|Enter|Escape)$/.test(event.key)) return menu.close()
      event.preventDefault()
      event.stopImmediatePropagation()
      menu.key(event.key)
    },
    true,
  )
  addEventListener('blur', () => menu?.close())
  // What closes at a press beside it, such as the list in which the field stands, is to stay.
  addEventListener('pointerdown', (event) => menu && event.stopImmediatePropagation(), true)
}
