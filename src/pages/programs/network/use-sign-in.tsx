import { type ComponentProps, type ReactNode, useState } from 'react'
import { create } from 'zustand'
import { CopyButton, type Notice, TextInput } from '#pages/kit/ui'
import type { AccountProvider } from '#shared/programs/network'

interface SignIn {
  waits?: boolean
  /** The login page, for who sees no browser open. */
  link?: string
  failure?: string
  failedAt?: number
  doneAt?: number
}

type Told = [text: ReactNode, action?: ComponentProps<typeof Notice>['action']]

/** A login takes minutes, in which the user looks at other chats, and it counts for all of them. */
const useSignIns = create<Partial<Record<AccountProvider, SignIn>>>()(() => ({}))

async function begin(provider: AccountProvider) {
  useSignIns.setState({ [provider]: { waits: true } })
  const login = yelto.programSignIn(provider).catch(() => undefined)
  const link = await yelto.programSignInLink(provider).catch(() => undefined)
  if (link) useSignIns.setState({ [provider]: { waits: true, link } })
  const answer = await login
  useSignIns.setState({
    [provider]: answer?.ok ? { doneAt: Date.now() } : { failure: answer?.error, failedAt: Date.now() },
  })
}

function NoBrowser({ provider, link }: { provider: AccountProvider; link: string }) {
  const [code, setCode] = useState('')
  return (
    <>
      {' Если он не открылся, вставьте ссылку для входа в любой браузер на этом компьютере. '}
      <CopyButton text={link} label="Скопировать ссылку" />
      {provider === 'claude' && (
        <TextInput
          label="Код со страницы входа"
          placeholder="Код со страницы входа, если она его покажет"
          value={code}
          onChange={setCode}
          onEnter={() => code.trim() && void yelto.programSignInCode(provider, code)}
        />
      )}
    </>
  )
}

/**
 * What to tell beside a program in which nobody was signed in at the time `since`, and what the user can do about it there.
 */
export function useSignIn(provider: AccountProvider | undefined, error: string, since?: number): Told {
  const [shownAt] = useState(Date.now)
  const { waits, link, failure, failedAt = 0, doneAt = 0 } = useSignIns((all) => provider && all[provider]) ?? {}
  if (provider && waits) {
    const stop = () => void yelto.programStopSignIn(provider)
    const told = (
      <>
        Завершите вход в браузере, который открылся.
        {link && <NoBrowser provider={provider} link={link} />}
      </>
    )
    return [told, { label: 'Отменить', run: stop }]
  }
  const from = since ?? shownAt
  if (doneAt > from) return ['Вход выполнен.']
  const told = failure && failedAt > from ? `${error} ${failure}` : error
  return [told, provider && { label: 'Войти', run: () => void begin(provider) }]
}
