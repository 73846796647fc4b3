export interface TabFacts {
  title?: string
  icon?: string
  audible?: boolean
  zoom?: number
}

/** In the words of the browser's interface for extensions. The engine applies such rules by itself, to all it loads. */
export interface RequestRule {
  id: number
  priority: number
  action: { type: 'block' | 'allow' } | { type: 'modifyHeaders'; responseHeaders: readonly object[] }
  condition: {
    regexFilter?: string
    domainType?: 'thirdParty'
    excludedRequestDomains?: readonly string[]
    excludedInitiatorDomains?: readonly string[]
    /** Without any, a rule holds for all kinds. */
    excludedResourceTypes?: readonly string[]
  }
}

export interface NetworkSettings {
  rules: readonly RequestRule[]
  proxy: { singleProxy: { scheme: string; host: string; port: number }; bypassList: readonly string[] }
}

export type TabCommand =
  | { targetId: string; muted: boolean }
  | { targetId: string; zoom: number }
  | { clearCaches: true }
  | { network: NetworkSettings }

interface Tab {
  url?: string
  title?: string
  favIconUrl?: string
  audible?: boolean
}

/** As much of the browser's interface for extensions as is used here. */
declare const chrome: {
  debugger: { getTargets(): Promise<{ id: string; tabId?: number }[]> }
  declarativeNetRequest: {
    ResourceType: Record<string, string>
    getSessionRules(): Promise<RequestRule[]>
    updateSessionRules(change: { removeRuleIds: number[]; addRules: object[] }): Promise<void>
  }
  proxy: { settings: { set(details: { value: object }): Promise<void> } }
  browsingData: { remove(options: object, kinds: Record<string, boolean>): Promise<void> }
  tabs: {
    update(tabId: number, change: { muted: boolean }): Promise<unknown>
    getZoom(tabId: number): Promise<number>
    setZoom(tabId: number, factor: number): Promise<void>
    onUpdated: { addListener(listener: (tabId: number, change: Tab, tab: Tab) => void): void }
    onZoomChange: { addListener(listener: (change: { tabId: number; newZoomFactor: number }) => void): void }
  }
}

/** Runs in the extension's worker: it must not refer to anything outside itself. Answers what takes commands. */
export function watchTabs(binding: string) {
  const scope = globalThis as unknown as Record<string, ((text: string) => void) | undefined>
  let targets: { id: string; tabId?: number }[] = []
  let told: Promise<unknown> = Promise.resolve()

  const find = async (fits: (target: (typeof targets)[number]) => boolean) => {
    if (!targets.some(fits)) targets = await chrome.debugger.getTargets()
    return targets.find(fits)
  }

  /** In the order of the events. A tab that is gone has nothing to tell. */
  const tell = (tabId: number, facts: () => TabFacts | Promise<TabFacts>) => {
    const send = async () => {
      const target = await find((each) => each.tabId === tabId)
      if (target) scope[binding]?.(JSON.stringify([target.id, await facts()]))
    }
    told = told.then(send).catch(() => {})
  }

  chrome.tabs.onUpdated.addListener((tabId, change, { title, favIconUrl = '', audible }) =>
    tell(tabId, async () => ({
      title,
      icon: favIconUrl,
      audible,
      zoom: change.url ? await chrome.tabs.getZoom(tabId) : undefined,
    })),
  )
  chrome.tabs.onZoomChange.addListener(({ tabId, newZoomFactor }) => tell(tabId, () => ({ zoom: newZoomFactor })))

  async function setNetwork({ rules, proxy }: NetworkSettings) {
    const { declarativeNetRequest: requests } = chrome
    const kinds = Object.values(requests.ResourceType)
    const addRules = rules.map(({ condition: { excludedResourceTypes: excluded = [], ...condition }, ...rule }) => ({
      ...rule,
      condition: { ...condition, resourceTypes: kinds.filter((kind) => !excluded.includes(kind)) },
    }))
    const removeRuleIds = (await requests.getSessionRules()).map(({ id }) => id)
    await requests.updateSessionRules({ removeRuleIds, addRules })
    await chrome.proxy.settings.set({ value: { mode: 'fixed_servers', rules: proxy } })
  }

  return async (command: TabCommand) => {
    if ('network' in command) return setNetwork(command.network)
    if ('clearCaches' in command) {
      return chrome.browsingData.remove({}, { cache: true, cacheStorage: true, serviceWorkers: true })
    }
    const tabId = (await find(({ id }) => id === command.targetId))?.tabId
    if (tabId === undefined) return
    if ('muted' in command) await chrome.tabs.update(tabId, { muted: command.muted })
    else await chrome.tabs.setZoom(tabId, command.zoom)
  }
}
