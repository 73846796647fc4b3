import type { WebMenuItem } from '../web-types.ts'

/**
 * Lies in the window's own document, in its colours. The keyboard stays where it is: whoever has it passes keys to `key`.
 * Runs in the page: it must not refer to anything outside itself.
 */
export function openMenu(items: readonly WebMenuItem[], at: { x: number; y: number }, done: (index?: number) => void) {
  const backdrop = document.body.appendChild(document.createElement('div'))
  backdrop.style.cssText = 'position:fixed;inset:0;z-index:2147483647'
  const menu = backdrop.appendChild(document.createElement('div'))
  menu.role = 'menu'
  menu.style.cssText = `position:absolute;box-sizing:border-box;max-height:100vh;overflow:auto;padding:4px;border-radius:9px;white-space:nowrap;cursor:default;
    background:var(--composer,Canvas);color:var(--ink,CanvasText);box-shadow:0 0 0 1px var(--panel-stroke,GrayText),0 8px 24px #0005;font-size:13px;line-height:20px`
  let current = -1
  const close = (index?: number) => {
    backdrop.remove()
    done(index)
  }
  const usable = items.flatMap((item, index) => (item !== 'separator' && item.enabled ? index : []))
  const mark = (index: number) => {
    current = index
    for (const [place, row] of rows.entries())
      row.style.backgroundColor = place === index ? 'var(--selected,Highlight)' : ''
  }
  const rows = items.map((item, index) => {
    const row = menu.appendChild(document.createElement('div'))
    if (item === 'separator') {
      row.style.cssText = 'margin:4px 8px;border-top:1px solid var(--sep,GrayText)'
      return row
    }
    Object.assign(row, { role: 'menuitem', textContent: item.label, ariaDisabled: String(!item.enabled) })
    row.style.cssText = `padding:4px 12px;border-radius:6px;opacity:${item.enabled ? 1 : 0.4}`
    row.onmouseenter = () => mark(item.enabled ? index : -1)
    row.onclick = () => item.enabled && close(index)
    return row
  })
  menu.style.left = `${Math.max(0, Math.min(at.x, innerWidth - menu.offsetWidth))}px`
  menu.style.top = `${Math.max(0, Math.min(at.y, innerHeight - menu.offsetHeight))}px`
  backdrop.onmousedown = (event) => {
    event.preventDefault()
    if (event.target === backdrop) close()
  }

  const step = (by: number) =>
    mark(usable.at((Math.max(usable.indexOf(current), by < 0 ? 0 : -1) + by) % usable.length) ?? -1)
  const keys: Record<string, () => void> = {
    ArrowDown: () => step(1),
    ArrowUp: () => step(-1),
    Enter: () => close(current < 0 ? undefined : current),
    Escape: () => close(),
  }
  return { close, key: (name: string) => keys[name]?.() }
}
