import type { PtyDataEvent, PtyExitEvent, PtySnapshot, SpawnOptions } from '#shared/programs/terminals'
import { quietBridge } from '../../../src/bridge/quiet.ts'

// Plays the main process inside the page: programs are whatever the test says they print.

type Listener<Event> = (event: Event) => void

const dataListeners: Listener<PtyDataEvent>[] = []
const exitListeners: Listener<PtyExitEvent>[] = []
const sent = new Map<string, number>()

export const main = {
  live: new Set<string>(),
  snapshots: new Map<string, PtySnapshot>(),
  scrollback: new Map<string, string>(),
  clipboard: '',
  spawned: [] as SpawnOptions[],
  input: [] as string[],
  resized: [] as string[],
  acked: 0,
  watched: [] as string[],
  submitted: [] as string[],
  opened: [] as string[],

  print(paneId: string, data: string): void {
    const seq = (sent.get(paneId) ?? 0) + data.length
    sent.set(paneId, seq)
    for (const listener of dataListeners) listener({ paneId, data, seq })
  },
  exit(paneId: string, exitCode: number): void {
    main.live.delete(paneId)
    for (const listener of exitListeners) listener({ paneId, exitCode })
  },
}

const subscribe =
  <Event>(listeners: Listener<Event>[]) =>
  (listener: Listener<Event>) => {
    listeners.push(listener)
    return () => void listeners.splice(listeners.indexOf(listener), 1)
  }

globalThis.yelto = quietBridge({
  platform: 'linux',
  onPtyData: subscribe(dataListeners),
  onPtyExit: subscribe(exitListeners),
  ptyHas: async (paneId) => main.live.has(paneId),
  ptySnapshot: async (paneId) => main.snapshots.get(paneId) ?? null,
  ptyBuffer: async () => '',
  scrollbackLoad: async (paneId) => main.scrollback.get(paneId) ?? '',
  paneIsAsleep: async () => false,
  ptySpawn(options) {
    main.live.add(options.paneId)
    main.spawned.push(options)
  },
  ptyInput: (_paneId, data) => void main.input.push(data),
  ptyResize: (_paneId, cols, rows) => void main.resized.push(`${cols}x${rows}`),
  ptyAck(_paneId, seq) {
    main.acked = seq
  },
  ptyWatch: (paneId) => void main.watched.push(`+${paneId}`),
  ptyUnwatch: (paneId) => void main.watched.push(`-${paneId}`),
  paneStartStage: async () => 'ready',
  async paneSubmit(_paneId, text) {
    main.submitted.push(text)
    return { ok: true }
  },
  clipboardRead: async () => main.clipboard,
  clipboardReadImage: async () => null,
  pathForFile: (file) => file.name,
  async openExternal(url) {
    main.opened.push(url)
  },
  async clipboardWrite(text) {
    main.clipboard = text
  },
})
