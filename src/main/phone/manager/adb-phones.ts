import type { AndroidSerials } from '../driver.ts'

/** A line of adb's list. */
export interface AdbRow {
  serial: string
  /** "device" for one that takes commands. */
  state: string
  model?: string
  /** Reached over the network. */
  tcp: boolean
}

export interface AdbPhone extends Pick<AdbRow, 'state' | 'model'> {
  id: string
  serials: AndroidSerials
}

/** The phones behind the lines: one on a cable and on Wi-Fi at once has two. */
export function phonesIn(rows: readonly (AdbRow & { id: string })[]): AdbPhone[] {
  return [...new Set(rows.map(({ id }) => id))].map((id) => {
    const all = rows.filter((row) => row.id === id)
    // A line that takes no commands must not stand in the way of one that does.
    const able = all.filter(({ state }) => state === 'device')
    const used = able.length > 0 ? able : all
    const serials: AndroidSerials = {}
    for (const { serial, tcp } of used) serials[tcp ? 'tcp' : 'usb'] = serial
    const { state, model } = used[0]!
    return { id, state, model, serials }
  })
}
