// Some tools print the address of a page that belongs beside the terminal; it is opened there once.
import { outputText } from '#shared/programs/terminals'
import type { AgentTabs } from './types.ts'

const TAIL_LIMIT = 4096
const MAX_PER_SCAN = 4
const REOPEN_COOLDOWN_MS = 60_000
const MOST_REMEMBERED = 200

/** A line that was wrapped, perhaps inside a box. */
const WRAP = /\r?\n[ \t]*[│┃|]?[ \t]*/g

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')

export interface CompanionDeps {
  /** Of the companion site. */
  host: string
  tabs(): Promise<Pick<AgentTabs, 'listTabs' | 'openTab'>>
  /** The browser pane that serves the terminal pane. */
  browserPaneFor(paneId: string): Promise<string>
  now?(): number
}

/** The addresses in a program's output. */
export function companionFinder(host: string) {
  const hint = `${host}/cc/`
  // Exactly 32 digits: of a wrapped line the output holds a cut key first.
  const pattern = new RegExp(`(?:https?://)?(?:www\\.)?${escaped(hint)}([0-9a-f]{32})(?![0-9a-f])`, 'gi')
  return function companionUrls(text: string): string[] {
    const cleaned = outputText(text)
    const variants = new Set([cleaned, cleaned.replace(WRAP, '')])
    const keys = [...variants]
      .filter((variant) => variant.includes(hint))
      .flatMap((variant) => [...variant.matchAll(pattern)].map(([, key = '']) => key.toLowerCase()))
    return [...new Set(keys)].slice(0, MAX_PER_SCAN).map((key) => `https://${hint}${key}`)
  }
}

export function createCompanionPages({ host, tabs, browserPaneFor, now = Date.now }: CompanionDeps) {
  const companionUrls = companionFinder(host)
  /** Tells at little cost that there is nothing to look for: every batch of output comes by here. */
  const name = new RegExp([...host.split('.')[0]!].map(escaped).join('[\\s│┃|]*'), 'i')
  const tails = new Map<string, string>()
  const opened = new Map<string, number>()

  async function openCompanion(paneId: string, url: string) {
    const bare = (address: string) => address.replace(/\/+$/, '')
    try {
      const [browserPane, { listTabs, openTab }] = await Promise.all([browserPaneFor(paneId), tabs()])
      if (!listTabs(browserPane).some((tab) => bare(tab.url) === bare(url))) openTab(browserPane, url)
    } catch (error) {
      opened.delete(url)
      console.error('[companion] не открыл', url, error)
    }
  }

  return {
    feedCompanionOutput(paneId: string, data: string) {
      const tail = ((tails.get(paneId) ?? '') + data).slice(-TAIL_LIMIT)
      tails.set(paneId, tail)
      if (!name.test(tail)) return
      for (const url of companionUrls(tail)) {
        if (now() - (opened.get(url) ?? Number.NEGATIVE_INFINITY) < REOPEN_COOLDOWN_MS) continue
        opened.set(url, now())
        if (opened.size > MOST_REMEMBERED) opened.clear()
        void openCompanion(paneId, url)
      }
    },
    forgetCompanionPane: (paneId: string) => void tails.delete(paneId),
  }
}
