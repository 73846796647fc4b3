import type { McpTool, ToolAnswer, ToolCaller } from '#main/base/rpc'
import { ToolError } from '#main/base/rpc'
import type { ActionResult, CdpDriver } from '#main/browser/automation'
import type { AgentTabs } from '#main/browser/panes'
import { textOrEmpty } from '#shared/base'

export const NO_ROOM =
  'открыто слишком много вкладок — закрой свои лишние через browser_tabs, а если своих нет, попроси человека (browser_request_human)'

export interface BrowserTool extends McpTool {
  /** What the answer says; the call adds what else has happened. */
  run(call: BrowserCall): Promise<ToolAnswer>
}

/** One call of an agent: in the browser pane that serves it, and there only in tabs of its own. */
export class BrowserCall {
  private chosenTab: string | undefined

  constructor(
    readonly args: Record<string, unknown>,
    readonly caller: ToolCaller,
    readonly signal: AbortSignal,
    readonly tabs: AgentTabs,
    /** The browser pane. */
    readonly paneId: string,
  ) {}

  text(name: string): string {
    return textOrEmpty(this.args[name]).trim()
  }

  /** The tab that the call names, else the agent's work tab. */
  get tabId(): string {
    this.chosenTab ??= this.chooseTab()
    return this.chosenTab
  }

  get driver(): CdpDriver {
    const driver = this.tabs.driverForTab(this.paneId, this.tabId)
    if (!driver) throw new ToolError('no_tab', 'вкладка уже закрыта — сделай browser_tabs')
    return driver
  }

  get ownTabs() {
    return this.tabs.listTabs(this.paneId).filter(({ agent }) => agent?.paneId === this.caller.paneId)
  }

  /** For what passes no driver, which would refuse by itself. */
  refuseWhileHumanWorks(): void {
    const { blockedMs = 0 } = this.tabs.describePane(this.paneId) ?? {}
    if (blockedMs <= 0) return
    const seconds = Math.ceil(blockedMs / 1000)
    throw new ToolError('human_took_over', `управление перехвачено человеком — агенту сюда нельзя ещё ${seconds} с`)
  }

  /** What has happened beside the command itself; each is told once. */
  remarks(): string[] {
    if (!this.chosenTab) return []
    const spawned = this.tabs.takeSpawned(this.paneId, this.chosenTab)
    const notes = this.tabs.takeAgentNotes(this.paneId, this.chosenTab)
    const own = this.ownTabs.map(({ id }) => id)
    return [
      ...(spawned ? [`Открылась новая вкладка, она твоя: tabId=${spawned}`] : []),
      ...notes,
      ...(own.length > 1 ? [`Твои вкладки: ${own.join(', ')}; это ${this.chosenTab}`] : []),
    ]
  }

  /** Leads the agent's tab elsewhere; a page that the human has opened stays where it is. */
  async navigate(url: string): Promise<ActionResult> {
    this.chosenTab = await this.tabs.tabForVisit(this.paneId, this.chooseTab(url), url)
    if (!this.chosenTab) throw new ToolError('no_tab', NO_ROOM)
    return this.driver.navigate(url)
  }

  private chooseTab(goingTo?: string): string {
    const named = this.text('tabId')
    if (named) {
      if (this.ownTabs.some(({ id }) => id === named)) return named
      throw new ToolError('no_tab', `вкладки ${named} у тебя нет — сделай browser_tabs`)
    }
    const own = this.tabs.tabForAgent(this.paneId, { paneId: this.caller.paneId }, goingTo)
    if (own) return own
    throw new ToolError('no_tab', NO_ROOM)
  }
}
