// What travels from the own agent to a pane. The layer draws it; its clock is here.

import { create } from 'zustand'
import { type AgentPlan, type AgentRunEvent, PROMPT_TOOLS } from '#shared/assistant'

const FLY_MS = { prompt: 1100, spawn: 800 }
const LAND_MS = { prompt: 650, spawn: 950 }
const WAIT_MAX_MS = 30_000
/** A step lands what was sent before it, and not what was sent with it. */
const SETTLE_GAP_MS = 120
const STAGGER_MS = 160
/** A task follows the birth of its pane. */
const AFTER_BIRTH_MS = FLY_MS.spawn - 150
const LABEL_MAX = 64
/** A cut within a word is better than half a label. */
const LEAST_CUT = 0.6
const PACKETS_MAX = 24
const SPAWNED_MAX = 200

export const ORIGIN_ORB = 'orb'
/** Where commands are written in the dock. */
export const ORIGIN_DOCK = 'panel'
export const wsOrigin = (workspaceId: string): string => `ws:${workspaceId}`

export interface FlowPacket {
  id: number
  /** A task on its way into a pane, or the birth of a pane. */
  kind: 'prompt' | 'spawn'
  paneId: string
  workspaceId?: string
  label: string
  planId: string
  startAt: number
  /** When the packet's outcome became known. */
  settleAt?: number
  ok: boolean
  /** Names the element that it starts from. */
  origin: string
}

export type FlowIntent =
  | { type: 'settle'; ok: boolean }
  | { type: 'prompt'; paneId: string; workspaceId?: string; text: string }
  | { type: 'spawn'; paneId: string; workspaceId?: string }

export function flowLabel(text: string, max = LABEL_MAX): string {
  const label = text.replace(/\s+/g, ' ').trim()
  if (label.length <= max) return label
  const cut = label.slice(0, max - 1)
  const space = cut.lastIndexOf(' ')
  return `${space > LEAST_CUT * max ? cut.slice(0, space) : cut}…`
}

/** What one event of a run asks for; `command` labels a task that has no text of its own. */
export function flowIntents(event: AgentRunEvent, plan: AgentPlan, command: string): FlowIntent[] {
  const { phase, paneId, workspaceId, tool = '', step, say } = event
  if (phase === 'done' || phase === 'error') return [{ type: 'settle', ok: phase === 'done' }]
  if (phase !== 'step') return []
  const settle: FlowIntent = { type: 'settle', ok: true }
  if (say || !paneId) return [settle]
  const sends = (text = command): FlowIntent[] => [
    settle,
    { type: 'prompt', paneId, workspaceId, text: event.prompt || text },
  ]
  if (plan.mode === 'agent') return PROMPT_TOOLS.includes(tool) ? sends() : [settle]
  const action = plan.actions[step - 1]
  if (action?.kind === 'sendPrompt') return sends(action.text)
  return action?.kind === 'createPane' ? [settle, { type: 'spawn', paneId, workspaceId }] : [settle]
}

export interface FlowMoment {
  phase: 'pending' | 'fly' | 'wait' | 'land' | 'gone'
  /** From 0 to 1 within the phase. */
  progress: number
}

export function flowPhase({ kind, startAt, settleAt }: FlowPacket, now: number): FlowMoment {
  const since = now - startAt
  if (since < 0) return { phase: 'pending', progress: 0 }
  if (since < FLY_MS[kind]) return { phase: 'fly', progress: since / FLY_MS[kind] }
  const arrival = startAt + FLY_MS[kind]
  const settled = kind === 'spawn' ? arrival : (settleAt ?? arrival + WAIT_MAX_MS)
  const landing = Math.max(arrival, settled)
  if (now < landing) return { phase: 'wait', progress: (now - arrival) / Math.max(1, landing - arrival) }
  const landed = (now - landing) / LAND_MS[kind]
  return landed < 1 ? { phase: 'land', progress: landed } : { phase: 'gone', progress: 1 }
}

interface FlowStore {
  /** Oldest first. */
  packets: readonly FlowPacket[]
  origin: string
  /** Panes whose birth was shown. */
  spawned: readonly string[]
  setOrigin(origin: string): void
  apply(planId: string, intents: readonly FlowIntent[], now?: number): void
  spawn(planId: string, paneId: string, workspaceId: string | undefined, label: string, now?: number): void
  /** The pane has taken what was sent to it. */
  delivered(paneId: string, now?: number): void
  settleAll(ok: boolean, now?: number): void
  prune(now?: number): void
}

let lastId = 0

export const useYeltFlow = create<FlowStore>()((set, get) => {
  function add(packet: Omit<FlowPacket, 'id' | 'ok' | 'origin'>) {
    const { packets, origin } = get()
    set({ packets: [...packets, { ...packet, id: ++lastId, ok: true, origin }].slice(-PACKETS_MAX) })
  }
  function settle(ok: boolean, now: number, which: (packet: FlowPacket) => boolean = () => true) {
    const { packets } = get()
    const isOpen = (packet: FlowPacket) => packet.settleAt === undefined && which(packet)
    if (!packets.some(isOpen)) return
    set({
      packets: packets.map((packet) => (isOpen(packet) ? { ...packet, settleAt: now, ok: packet.ok && ok } : packet)),
    })
  }

  return {
    packets: [],
    origin: ORIGIN_ORB,
    spawned: [],
    setOrigin: (origin) => set({ origin: origin || ORIGIN_ORB }),

    apply(planId, intents, now = Date.now()) {
      for (const intent of intents) {
        const { type } = intent
        if (type === 'settle')
          settle(
            intent.ok,
            now,
            (packet) => !intent.ok || packet.planId !== planId || packet.startAt <= now - SETTLE_GAP_MS,
          )
        else if (type === 'spawn') get().spawn(planId, intent.paneId, intent.workspaceId, '', now)
        else {
          const { paneId, workspaceId, text } = intent
          const birth = get().packets.findLast((packet) => packet.kind === 'spawn' && packet.paneId === paneId)
          const startAt = birth ? Math.max(now, birth.startAt + AFTER_BIRTH_MS) : now
          add({ kind: 'prompt', planId, paneId, workspaceId, startAt, label: flowLabel(text) || 'задача' })
        }
      }
    },

    spawn(planId, paneId, workspaceId, label, now = Date.now()) {
      const { spawned, packets } = get()
      if (spawned.includes(paneId)) return
      const before = packets.filter(({ kind, startAt }) => kind === 'spawn' && startAt + STAGGER_MS > now).length
      set({ spawned: [...spawned, paneId].slice(-SPAWNED_MAX) })
      const startAt = now + before * STAGGER_MS
      add({ kind: 'spawn', planId, paneId, workspaceId, startAt, label: label || 'новый терминал' })
    },

    delivered: (paneId, now = Date.now()) =>
      settle(true, now, (packet) => packet.kind === 'prompt' && packet.paneId === paneId),
    settleAll: (ok, now = Date.now()) => settle(ok, now),

    prune(now = Date.now()) {
      const { packets } = get()
      const left = packets.filter((packet) => flowPhase(packet, now).phase !== 'gone')
      if (left.length < packets.length) set({ packets: left })
    },
  }
})

declare global {
  /** For a look from the developer tools. */
  var __yeltFlow: typeof useYeltFlow
}
globalThis.__yeltFlow = useYeltFlow
