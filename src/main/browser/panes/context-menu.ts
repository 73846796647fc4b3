import type { Clipboard, WebHit, WebView } from '#desktop'
import { foldSpaces, messageOf } from '#shared/base'
import { isWebUrl, searchUrl } from '#shared/browser'
import type { Picks } from './agents/picks.ts'
import type { Commands } from './commands.ts'
import type { TabPlace } from './records.ts'
import type { Reports } from './reports.ts'
import type { Tabs } from './tabs.ts'

const QUOTE_LENGTH = 32

/** What the items do beyond the view itself. */
interface MenuActions {
  /** Shows the element at a point of the view to the agent. */
  point(at: { x: number; y: number }): void
  openTab(url: string, activate: boolean): void
  search(text: string): void
  copy(text: string): void
  copyImage(): void
  reload(): void
  openExternal(url: string): void
  inspect(): void
}

interface MenuItem {
  label: string
  enabled: boolean
  run(): void
}

function quote(text: string): string {
  const characters = [...foldSpaces(text)]
  return characters.length > QUOTE_LENGTH ? `${characters.slice(0, QUOTE_LENGTH - 1).join('')}…` : characters.join('')
}

function contextMenuItems(hit: WebHit, view: WebView, actions: MenuActions): (MenuItem | 'separator')[] {
  const { linkURL, srcURL, editFlags } = hit
  const { surface } = view
  const selection = hit.selectionText.trim()
  const pageURL = view.url()
  const item = (label: string, run: () => void, enabled = true): MenuItem => ({ label, run, enabled })

  const groups = [
    [item('Указать агенту на этот элемент', () => actions.point(hit))],
    isWebUrl(linkURL) && [
      item('Открыть ссылку в новой вкладке', () => actions.openTab(linkURL, true)),
      item('Открыть ссылку в фоновой вкладке', () => actions.openTab(linkURL, false)),
      item('Копировать адрес ссылки', () => actions.copy(linkURL)),
    ],
    hit.mediaType === 'image' &&
      /^(?:https?|data|blob):/i.test(srcURL) && [
        item('Открыть картинку в новой вкладке', () => actions.openTab(srcURL, true)),
        item('Копировать картинку', actions.copyImage),
        item('Копировать адрес картинки', () => actions.copy(srcURL)),
      ],
    hit.isEditable
      ? [
          item('Отменить', () => surface.edit('undo'), editFlags.canUndo),
          item('Повторить', () => surface.edit('redo'), editFlags.canRedo === true),
          item('Вырезать', () => surface.edit('cut'), editFlags.canCut),
          item('Копировать', () => surface.edit('copy'), editFlags.canCopy),
          item('Вставить', () => surface.edit('paste'), editFlags.canPaste),
          item('Выделить всё', () => surface.edit('selectAll'), editFlags.canSelectAll),
        ]
      : selection !== '' && [
          item('Копировать', () => surface.edit('copy')),
          item(`Искать «${quote(selection)}»`, () => actions.search(selection)),
        ],
    [
      item('Назад', view.goBack, view.canGoBack()),
      item('Вперёд', view.goForward, view.canGoForward()),
      item('Обновить', actions.reload),
    ],
    isWebUrl(pageURL) && [
      item('Копировать адрес страницы', () => actions.copy(pageURL)),
      item('Открыть в системном браузере', () => actions.openExternal(pageURL)),
    ],
    [item('Просмотреть код', actions.inspect)],
  ]
  return groups.flatMap((group) => (group ? ['separator' as const, ...group] : [])).slice(1)
}

async function showContextMenu(hit: WebHit, view: WebView, actions: MenuActions): Promise<void> {
  const items = contextMenuItems(hit, view, actions)
  const shown = items.map((item) => (item === 'separator' ? item : { label: item.label, enabled: item.enabled }))
  const chosen = items[(await view.surface.showMenu(shown, hit)) ?? -1]
  if (typeof chosen === 'object') chosen.run()
}

export interface ContextMenuDeps {
  tabs: Pick<Tabs, 'openTab'>
  commands: Pick<Commands, 'reload' | 'openExternal' | 'inspect'>
  picks: Pick<Picks, 'pickAtPoint'>
  clipboard: Pick<Clipboard, 'writeText'>
  reports: Pick<Reports, 'showNotice'>
  searchTemplate(): string
}

export function createContextMenu({ tabs, commands, picks, clipboard, reports, searchTemplate }: ContextMenuDeps) {
  return function wireContextMenu(place: TabPlace, view: WebView): void {
    const { pane } = place
    /** The next paste would bring what was copied before. */
    const tellFailure = (error: unknown) => reports.showNotice(pane, `Скопировать не удалось: ${messageOf(error)}`)
    const actions: MenuActions = {
      point: ({ x, y }) => picks.pickAtPoint(pane, x / view.zoom(), y / view.zoom()),
      openTab: (url, activate) => tabs.openTab(pane, url, { activate }),
      search: (text) => tabs.openTab(pane, searchUrl(text, searchTemplate())),
      copy: (text) => clipboard.writeText(text).catch(tellFailure),
      copyImage: () => view.surface.copyImage().catch(tellFailure),
      reload: () => commands.reload(pane, false),
      openExternal: commands.openExternal,
      inspect: () => commands.inspect(place),
    }
    view.surface.on('contextMenu', (hit) =>
      showContextMenu(hit, view, actions).catch((error) =>
        console.error('[browser] контекстное меню не показалось:', error),
      ),
    )
  }
}
