import { type ComponentProps, useState } from 'react'
import { create } from 'zustand'
import type { Notice } from '#pages/kit/ui'
import type { AccountProvider } from '#shared/programs/network'

interface SignIn {
  waits?: boolean
  failure?: string
  doneAt?: number
}

type Told = [text: string, action?: ComponentProps<typeof Notice>['action']]

/** A login takes minutes, in which the user looks at other chats, and it counts for all of them. */
const useSignIns = create<Partial<Record<AccountProvider, SignIn>>>()(() => ({}))

async function begin(provider: AccountProvider) {
  useSignIns.setState({ [provider]: { waits: true } })
  const answer = await yelto.programSignIn(provider).catch(() => undefined)
  useSignIns.setState({ [provider]: answer?.ok ? { doneAt: Date.now() } : { failure: answer?.error } })
}

/**
 * What to tell beside a program in which nobody was signed in at the time `since`, and what the user can do about it there.
 */
export function useSignIn(provider: AccountProvider | undefined, error: string, since?: number): Told {
  const [shownAt] = useState(Date.now)
  const { waits, failure, doneAt = 0 } = useSignIns((all) => provider && all[provider]) ?? {}
  if (provider && waits) {
    const stop = () => void yelto.programStopSignIn(provider)
    return ['Завершите вход в браузере, который открылся.', { label: 'Отменить', run: stop }]
  }
  if (doneAt > (since ?? shownAt)) return ['Вход выполнен.']
  const told = failure ? `${error} ${failure}` : error
  return [told, provider && { label: 'Войти', run: () => void begin(provider) }]
}
