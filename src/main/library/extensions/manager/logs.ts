import type { ExtensionLogEntry } from '#shared/library/items'

const ENTRIES = 50
const MESSAGE_LENGTH = 300

/** What happened to each extension in this run of the application. */
export class ExtensionLogs {
  private readonly entries = new Map<string, readonly ExtensionLogEntry[]>()

  /** `toast`: pages show it as a notice. */
  add(id: string, message: string, toast = false): void {
    const entry: ExtensionLogEntry = { time: new Date().toISOString(), message: message.slice(0, MESSAGE_LENGTH) }
    if (toast) entry.toast = true
    this.entries.set(id, [...this.of(id), entry].slice(-ENTRIES))
  }

  of(id: string): readonly ExtensionLogEntry[] {
    return this.entries.get(id) ?? []
  }
}
