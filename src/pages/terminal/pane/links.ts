import type { ILinkHandler, Terminal } from '@xterm/xterm'
import { askUser } from '#pages/kit/ui'
import type { PaneSupport } from '../support/index.ts'
import type { PanePage } from './core.ts'

/** Links that a program marks in its output itself; their text may say anything. */
export function markedLinks(
  paneId: string,
  page: PanePage,
  support: PaneSupport,
  term: () => Terminal | undefined,
): ILinkHandler {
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
      const otherHost = support.oscLinkMismatch(support.visibleRangeText(widget, range), uri)
      if (otherHost) {
        const text = `Ссылка в выводе ведёт на другой адрес:\n${uri}\n\nОткрыть ${otherHost}?`
        if (!(await askUser({ text, confirm: 'Открыть' }))) return
      }
      const invert = event.ctrlKey || event.metaKey
      support.openLink(uri, { paneId, workspaceId: page.workspaceId(), invert })
    },
  }
}
