import type { ILinkHandler, Terminal } from '@xterm/xterm'
import { askUser } from '#pages/kit/ui'
import { openLink } from '#pages/model/browser'
import { oscLinkMismatch } from '../links/osc-link.ts'
import { visibleRangeText } from '../links/rows.ts'

/** Links that a program marks in its output itself; their text may say anything. */
export function markedLinks(term: () => Terminal | undefined, paneId: string): ILinkHandler {
  const setTooltip = (text: string): void => {
    const element = term()?.element
    if (element) element.title = text
  }
  return {
    allowNonHttpProtocols: false,
    hover: (_event, uri) => setTooltip(uri),
    leave: () => setTooltip(''),
    async activate(event, uri, range) {
      const widget = term()
      // The click ended a selection.
      if (!widget || widget.hasSelection()) return
      const otherHost = oscLinkMismatch(visibleRangeText(widget, range), uri)
      if (otherHost) {
        const text = `Ссылка в выводе ведёт на другой адрес:\n${uri}\n\nОткрыть ${otherHost}?`
        if (!(await askUser({ text, confirm: 'Открыть' }))) return
      }
      openLink(uri, { paneId, invert: event.ctrlKey || event.metaKey })
    },
  }
}
