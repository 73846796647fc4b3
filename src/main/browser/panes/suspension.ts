// Every live tab holds a process. Tabs that nobody looks at lose their page, and get a new one when they are shown.

import type { WebFrame } from '#desktop'
import { withDeadline } from '#shared/base'
import { isMadeByPage } from '#shared/browser'
import { holdsChoices, holdsText } from './choices.in-page.ts'
import { AUTOFILL_WORLD } from './logins/autofill.ts'
import { activeTab, type BrowserPaneRecord, type BrowserTabRecord, type TabPlace } from './records.ts'

export const SUSPEND_TICK_MS = 60_000
const SUSPEND_AFTER_MS = 600_000
/** An agent that thinks for long goes on with the page as it left it. */
const AGENT_TAB_KEEP_MS = 900_000
/** A page that takes longer is in an endless loop. */
const LOOK_MS = 1500

export const placesOf = (panes: Iterable<BrowserPaneRecord>): TabPlace[] =>
  [...panes].flatMap((pane) => pane.tabs.map((tab) => ({ pane, tab })))

/** Its address would not bring the page back: it answers a form that was sent, or was made by another page. */
const isOnlyHere = ({ view, url }: BrowserTabRecord): boolean => view?.isPosted() === true || isMadeByPage(url)

/** `pressed`: the application has as many live tabs as it may have. */
function canSuspend({ pane, tab }: TabPlace, pressed: boolean): boolean {
  if (!tab.view || tab.driving || tab.popups.size > 0 || tab.devTools || tab.hasWriting || tab.view.isAudible())
    return false
  if (!pressed && isOnlyHere(tab)) return false
  if (tab.agent && Date.now() - tab.agent.touchedAt < AGENT_TAB_KEEP_MS) return false
  if (tab !== activeTab(pane)) return true
  return !pane.helpRequest && (!pane.owner || (pressed && !pane.visible))
}

/** The tabs that have not been looked at for long. Also notes which ones are being looked at. */
export function idleTabs(panes: Iterable<BrowserPaneRecord>, now: number): TabPlace[] {
  return placesOf(panes).filter((place) => {
    const { pane, tab } = place
    if (pane.owner && pane.visible && tab === activeTab(pane)) tab.lastActiveAt = now
    return canSuspend(place, false) && now - tab.lastActiveAt >= SUSPEND_AFTER_MS
  })
}

/** The page, or a window that it has opened, may hold what the human has done there: it would ask him before he leaves it. */
export async function asksToStay({ tab }: TabPlace): Promise<boolean> {
  const used = [...tab.popups].flatMap(([popup, isTouched]) => (isTouched ? popup : []))
  if (tab.isTouched && tab.view) used.push(tab.view)
  return (await Promise.all(used.map((view) => view.asksToStay()))).includes(true)
}

async function look(frame: WebFrame | undefined, expression: string): Promise<unknown> {
  try {
    return await withDeadline(frame?.evaluate(expression), LOOK_MS, () => undefined)
  } catch {
    return undefined // the document has gone, or may keep nothing
  }
}

/** Also looks into embedded pages, as many forms are. Nothing when they hold none and the page itself doesn't answer. */
async function holds({ tab: { view } }: TabPlace, expression: string): Promise<unknown> {
  const frames = [view?.mainFrame(AUTOFILL_WORLD), ...(view?.innerFrames(AUTOFILL_WORLD) ?? [])]
  const [own, ...inner] = await Promise.all(frames.map((frame) => look(frame, expression)))
  return inner.includes(true) || own
}

/** The page would not ask, but the human has chosen something there. */
export const hasChoices = async (place: TabPlace): Promise<boolean> =>
  place.tab.isTouched === true && (await holds(place, `(${holdsChoices})()`)) === true

/** What the human has written may still stand in the page: only a clear answer says that he has sent it. */
export const hasText = async (place: TabPlace): Promise<boolean> =>
  place.tab.hasWriting === true && (await holds(place, `(${holdsText})()`)) !== false

/** An agent has filled in a form there, which may wait for the human to check it. A page that doesn't answer is not kept. */
export async function holdsAgentInput(place: TabPlace): Promise<boolean> {
  const { driver, view } = place.tab
  if (!driver?.hasFilledIn) return false
  const isFilled = await holds(place, `(${holdsChoices})() || (${holdsText})()`)
  return isFilled === true || (isFilled === false && (await view?.asksToStay()) === true)
}

/** A script that gives the site back what it keeps for this tab alone: with many that is the login. */
export async function siteMemoryOf(place: TabPlace): Promise<string | undefined> {
  const frame = place.tab.view?.mainFrame(AUTOFILL_WORLD)
  const kept = await look(frame, 'JSON.stringify(sessionStorage)')
  if (typeof kept !== 'string' || kept === '{}') return undefined
  return `if (window === top && location.origin === ${JSON.stringify(frame?.origin)})
    for (const entry of Object.entries(JSON.parse(${JSON.stringify(kept)}))) sessionStorage.setItem(...entry)`
}

/** How much would go with the page, at worst: the human's own work counts for more than an agent's. */
const worthOf = (tab: BrowserTabRecord): number =>
  tab.isTouched || isOnlyHere(tab) ? 2 : tab.driver?.hasFilledIn ? 1 : 0

/** Those whose page may hold what cannot be had again come last: there is no time to ask it. */
export const oldestTab = (panes: Iterable<BrowserPaneRecord>): TabPlace | undefined =>
  placesOf(panes)
    .filter((place) => canSuspend(place, true))
    .sort(({ tab: a }, { tab: b }) => worthOf(a) - worthOf(b) || a.lastActiveAt - b.lastActiveAt)[0]
