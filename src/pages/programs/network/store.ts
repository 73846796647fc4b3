import { useEffect } from 'react'
import { create } from 'zustand'
import { knows } from '#pages/kit/system'
import { sharedRun } from '#shared/base'
import { builtinAccountId, type NetSnapshot, type ProviderAccount, type Tunnel } from '#shared/programs/network'

interface NetStore {
  snapshot: NetSnapshot | undefined
  loaded: boolean
  /** Asks once for the page; a failed question is asked again by the next reader. */
  load(): Promise<void>
}

let following = false

export const useNetStore = create<NetStore>()((set, get) => {
  const take = (snapshot: NetSnapshot | undefined): void => {
    if (snapshot) set({ snapshot, loaded: true })
  }
  const ask = async (): Promise<void> => {
    try {
      take(await yelto.netSnapshot())
    } catch {
      // The snapshot of before stays.
    }
  }

  const follow = (): void => {
    if (following) return
    following = true
    yelto.onNetChanged(take)
    addEventListener('focus', ask)
  }

  const askOnce = sharedRun(ask)

  return {
    snapshot: undefined,
    loaded: false,
    async load() {
      if (get().loaded || !knows('netSnapshot')) return
      follow()
      await askOnce()
    },
  }
})

export function useNetSnapshot(): NetSnapshot | undefined {
  useEffect(() => void useNetStore.getState().load(), [])
  return useNetStore(({ snapshot }) => snapshot)
}

export const accountsFor = (snapshot: NetSnapshot | undefined, provider: string): readonly ProviderAccount[] =>
  snapshot?.accounts.filter((account) => account.provider === provider) ?? []

export function defaultAccountId(snapshot: NetSnapshot | undefined, provider: string): string {
  const own = provider === 'claude' ? snapshot?.policy.claudeAccountId : undefined
  return own && accountsFor(snapshot, provider).some(({ id }) => id === own) ? own : builtinAccountId(provider)
}

export interface TunnelLabel {
  text: string
  /** A colour of the theme. */
  color: 'ink-3' | 'warn' | 'fail' | 'run'
}

export function tunnelLabel(tunnel: Tunnel | undefined): TunnelLabel {
  if (!tunnel || tunnel.state === 'off') return { text: 'выключен', color: 'ink-3' }
  const { state, error, checkedAt, reachable, latencyMs, mode } = tunnel
  if (state === 'starting') return { text: 'поднимается…', color: 'warn' }
  if (state === 'error') return { text: error || 'ошибка', color: 'fail' }
  if (checkedAt && !reachable) return { text: error || 'провайдер недоступен', color: 'fail' }
  const parts = ['работает', latencyMs !== undefined && `${latencyMs} мс`, mode === 'direct' && 'прямой режим']
  return { text: parts.filter(Boolean).join(' · '), color: 'run' }
}
