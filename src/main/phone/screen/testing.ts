import type { PhoneScreen } from '../driver.ts'
import { RefTable } from './refs.ts'
import { formatScreen } from './text.ts'

/** A node of an Android dump. `bounds`: left, top, right, bottom. */
export function uiNode(kind: string, bounds: number[], attrs: Record<string, unknown> = {}, ...kids: string[]): string {
  const [left, top, right, bottom] = bounds
  const all = { class: `android.widget.${kind}`, bounds: `[${left},${top}][${right},${bottom}]`, ...attrs }
  const written = Object.entries(all).map(([name, value]) => ` ${name}="${value}"`)
  return kids.length > 0 ? `<node${written.join('')}>${kids.join('')}</node>` : `<node${written.join('')}/>`
}

export const uiDump = (...nodes: string[]): string =>
  `<?xml version='1.0' encoding='UTF-8' standalone='yes' ?><hierarchy rotation="0">${nodes.join('')}</hierarchy>`

/** As an agent sees it first, line by line. */
export const seen = (screen: PhoneScreen): string[] => formatScreen(screen, new RefTable().assign(screen)).split('\n')
