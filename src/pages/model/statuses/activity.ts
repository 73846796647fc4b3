import { useEffect, useMemo, useState } from 'react'
import { knows } from '#pages/kit/system'
import { useStore } from '#pages/model/workspaces'
import type { AgentStatus, AgentStatusEvent } from '#shared/programs/harness'
import { plainText } from '#shared/programs/markdown'
import type { Pane, Workspace } from '#shared/window/state'
import { useAgentStatusStore } from './store.ts'

/** A pane with an agent status. */
export interface Activity {
  workspace: Workspace
  pane: Pane
  status: AgentStatus
  /** When the status began; 0 when that isn't known. */
  since: number
}

const WEIGHT: Readonly<Record<AgentStatus, number>> = { waiting: 0, working: 1, idle: 2 }

/** Read off a screen that shows a prompt: a program that has just started rests there too. */
const SCREEN_READINGS = new Set(['CodexScreen', 'OpencodeScreen'])

/** An agent that has answered nothing yet neither works nor has finished. */
const isNews = ({ status, event = '', completion }: AgentStatusEvent): boolean =>
  status !== 'idle' || completion !== undefined || !SCREEN_READINGS.has(event)

/** All panes whose agents wait, work or have finished: who waits for the user first. */
export function useAgentActivity(): readonly Activity[] {
  const workspaces = useStore((store) => store.workspaces)
  const statuses = useAgentStatusStore((store) => store.statuses)
  return useMemo(
    () =>
      workspaces
        .filter(({ archived }) => !archived)
        .flatMap((workspace) =>
          workspace.panes.flatMap((pane): Activity[] => {
            const event = statuses[pane.id]
            return event && isNews(event) ? [{ workspace, pane, status: event.status, since: event.ts ?? 0 }] : []
          }),
        )
        .sort((a, b) => WEIGHT[a.status] - WEIGHT[b.status] || b.since - a.since),
    [workspaces, statuses],
  )
}

/** A day's work of many agents; each text is short. */
const MAX_TEXTS = 200
const MAX_LENGTH = 240

/** Last answers by pane and turn, for all views of the page. */
const texts = new Map<string, string>()

/** One line, without the marks that programs put before an answer. */
export const cleanAnswer = (text: string): string =>
  plainText(text)
    .replace(/^[ >›❯⏺✻✳✦?·-]+/, '')
    .trim()
    .slice(0, MAX_LENGTH)

async function load(key: string, paneId: string): Promise<void> {
  // A failed request is not repeated endlessly.
  const answer = await yelto.lastResponse(paneId).catch(() => '')
  texts.set(key, cleanAnswer(answer ?? ''))
  if (texts.size > MAX_TEXTS) texts.delete(texts.keys().next().value!)
}

const keyOf = ({ pane, since }: Activity) => `${pane.id}|${since}`

/** The beginning of each agent's last answer, or what it will do by itself, by pane id; none for those still at work. */
export function useActivityTexts(items: readonly Activity[]): Readonly<Record<string, string>> {
  const [, redraw] = useState(0)
  const plans = useAgentStatusStore((store) => store.plans)
  const shown = items.filter(({ status }) => status !== 'working')
  const keys = shown.map(keyOf).join('\n')

  useEffect(() => {
    const missing = keys.split('\n').filter((key) => key && !texts.has(key))
    if (missing.length === 0 || !knows('lastResponse')) return
    let current = true
    void Promise.all(missing.map((key) => load(key, key.slice(0, key.lastIndexOf('|'))))).then(() => {
      if (current) redraw((count) => count + 1)
    })
    return () => {
      current = false
    }
  }, [keys])

  return Object.fromEntries(
    shown.flatMap((item) => {
      const text = (item.status === 'waiting' && plans[item.pane.id]) || texts.get(keyOf(item))
      return text === undefined ? [] : [[item.pane.id, text]]
    }),
  )
}
