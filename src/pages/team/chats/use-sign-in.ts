import { type ComponentProps, useState } from 'react'
import type { Notice } from '#pages/kit/ui'
import type { AccountProvider } from '#shared/programs/network'

/** What to tell beside a program in which nobody is signed in, and what the user can do about it there. */
export function useSignIn(provider: AccountProvider | undefined, error: string) {
  const [state, setState] = useState<'out' | 'waiting' | 'in'>('out')
  const [failure, setFailure] = useState<string>()

  async function begin() {
    if (!provider) return
    setFailure(undefined)
    setState('waiting')
    const answer = await yelto.programSignIn(provider).catch(() => undefined)
    setState(answer?.ok ? 'in' : 'out')
    if (answer && !answer.ok) setFailure(answer.error)
  }
  const stop = () => void (provider && yelto.programStopSignIn(provider))

  const told: Record<typeof state, [text: string, action?: ComponentProps<typeof Notice>['action']]> = {
    out: [failure ? `${error} ${failure}` : error, { label: 'Войти', run: () => void begin() }],
    waiting: ['Завершите вход в браузере, который открылся.', { label: 'Отменить', run: stop }],
    in: ['Вход выполнен.'],
  }
  return told[state]
}
