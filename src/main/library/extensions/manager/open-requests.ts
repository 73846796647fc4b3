export interface OpenRequest {
  signal: AbortSignal
  close(): void
}

/** The requests and sign-ins that extensions wait for outside their pages. */
export class OpenRequests {
  private readonly open = new Map<string, Map<string, AbortController>>()
  /** Extensions for which the user is asked about a request that changes something. */
  readonly confirming = new Set<string>()

  has(id: string, requestId: string): boolean {
    return !!this.open.get(id)?.has(requestId)
  }

  isBusy(id: string): boolean {
    return this.confirming.has(id) || this.open.has(id)
  }

  /** The request is cancelled after `limitMs`, and when its extension stops. */
  begin(id: string, requestId: string, limitMs: number): OpenRequest {
    const own = this.open.get(id) ?? new Map<string, AbortController>()
    const cancel = new AbortController()
    const timer = setTimeout(() => cancel.abort(), limitMs)
    this.open.set(id, own.set(requestId, cancel))
    return {
      signal: cancel.signal,
      close: () => {
        clearTimeout(timer)
        own.delete(requestId)
        if (own.size === 0) this.open.delete(id)
      },
    }
  }

  cancel(id: string, requestId: string): void {
    this.open.get(id)?.get(requestId)?.abort()
  }

  cancelAll(id: string): void {
    for (const request of this.open.get(id)?.values() ?? []) request.abort()
  }
}
