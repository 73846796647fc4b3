import { useEffect, useState } from 'react'
import { messageOf } from '#shared/base'
import type { RouterView } from '#shared/online/router'

const ignore = () => {} // what keeps the service from answering stands in the view

type Action = 'topup' | 'refresh' | 'claude' | 'model' | 'opencode'

/** The router as the main process sees it, and the one action that runs. */
export function useRouter() {
  const [view, setView] = useState<RouterView>()
  const [busy, setBusy] = useState<Action>()
  const [note, setNote] = useState<{ action: Action; text: string }>()

  const signedOut = view?.signedIn === false

  useEffect(() => {
    yelto.routerView().then(setView, ignore)
    return yelto.onRouterChanged(setView)
  }, [])

  // Asked again when the user signs in while the page is open.
  useEffect(() => {
    if (!signedOut) yelto.routerRefresh().then(setView, ignore)
  }, [signedOut])

  /** `work` answers what the user should know beside the control. */
  async function run(action: Action, work: () => Promise<string | undefined>) {
    setBusy(action)
    setNote(undefined)
    try {
      const text = await work()
      if (text) setNote({ action, text })
    } catch (failure) {
      setNote({ action, text: messageOf(failure) })
    }
    setBusy(undefined)
  }

  const noteOf = (...actions: Action[]) => (note && actions.includes(note.action) ? note.text : '')
  return { view, setView, busy, run, noteOf }
}

export type Router = ReturnType<typeof useRouter>
