/** Lets one spawn of a pane be prepared at a time; a second one is dropped. */
export class PaneSpawnGate {
  private readonly tokens = new Map<string, symbol>()

  /** `current` tells the work whether its spawn was cancelled meanwhile. */
  async run(paneId: string, work: (current: () => boolean) => Promise<void>): Promise<void> {
    if (this.tokens.has(paneId)) return
    const token = Symbol(paneId)
    const current = () => this.tokens.get(paneId) === token
    this.tokens.set(paneId, token)
    try {
      await work(current)
    } finally {
      if (current()) this.tokens.delete(paneId)
    }
  }

  isTaken(paneId: string): boolean {
    return this.tokens.has(paneId)
  }

  cancel(paneId: string): void {
    this.tokens.delete(paneId)
  }
}
