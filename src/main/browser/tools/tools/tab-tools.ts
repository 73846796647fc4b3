import { ToolError } from '#main/base/rpc'
import { agentForbiddenUrl, DEFAULT_SEARCH_URL, readableUrl, resolveNavigation } from '#shared/browser'
import { type BrowserCall, type BrowserTool, NO_ROOM } from './browser-call.ts'
import { choice, flag, object, tabId, text } from './schema.ts'

/** Addresses of tabs that are not the agent's may hold what is none of its business. */
function tabList({ tabs, paneId, ownTabs: own }: BrowserCall): string {
  const others = tabs.listTabs(paneId).length - own.length
  return [
    ...own.map(
      ({ id, title, url, agent }) => `${id} ${title} — ${readableUrl(url)}${agent?.isolated ? ' (свои cookie)' : ''}`,
    ),
    own.length === 0 ? 'Твоих вкладок пока нет: browser_navigate откроет.' : '',
    others > 0 ? `Чужих вкладок: ${others}, они недоступны.` : '',
  ]
    .filter(Boolean)
    .join('\n')
}

function openTab(call: BrowserCall): string {
  const { tabs, paneId, caller, args } = call
  const url = call.text('url')
  // The tab takes a path for a file.
  if (agentForbiddenUrl(resolveNavigation(url, DEFAULT_SEARCH_URL)))
    throw new ToolError('bad_url', 'такие адреса агентам закрыты, открой http(s)')
  const owner = { paneId: caller.paneId, isolated: args.isolated === true }
  const id = tabs.openTab(paneId, url || undefined, { activate: false, owner })
  if (!id) throw new ToolError('no_tab', NO_ROOM)
  return `Открыта вкладка ${id}. Передавай tabId=${id}.`
}

export const TAB_TOOLS: readonly BrowserTool[] = [
  {
    name: 'browser_tabs',
    description: 'Твои вкладки: список, новая, закрыть, показать человеку.',
    inputSchema: object({
      action: choice(['list', 'open', 'close', 'activate'], 'По умолчанию list'),
      url: text('Адрес новой вкладки'),
      isolated: flag('Новая вкладка без входов человека, со своими cookie (общими для всех твоих таких вкладок)'),
      tabId,
    }),
    async run(call) {
      const { tabs, paneId, args } = call
      if (args.action === undefined || args.action === 'list') return tabList(call)
      call.refuseWhileHumanWorks()
      if (args.action === 'open') return openTab(call)
      if (!call.text('tabId')) throw new ToolError('bad_request', 'нужен tabId — сделай browser_tabs')
      const { tabId: id } = call
      if (args.action === 'activate') {
        if (tabs.activateTab(paneId, id)) return `Человек видит вкладку ${id}.`
        return `Вкладка ${id} сейчас не перед глазами у человека. Если он нужен — browser_request_human.`
      }
      if (args.action !== 'close') throw new ToolError('bad_request', 'action: list, open, close или activate')
      if (tabs.closeTab(paneId, id)) return `Вкладка ${id} закрыта.`
      return `Вкладкой ${id} пользуется человек: она осталась ему и больше не твоя.`
    },
  },
]
