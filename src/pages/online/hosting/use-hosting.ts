import { useCallback, useEffect, useRef, useState } from 'react'
import { create } from 'zustand'
import { tellUser, useTellWhenGone } from '#pages/kit/ui'
import { useAccountInfo } from '#pages/online/account'
import { textOnly } from '#shared/base'
import {
  type HostingCheckout,
  type HostingServer,
  type HostingSnapshot,
  isOutdated,
  isUsable,
} from '#shared/online/hosting'
import { errText } from './format.ts'
import { type Jobs, mergeJobs, withProgress } from './jobs.ts'

/** While a payment or a new server is awaited, and else. */
const POLL_MS = { waiting: 4_000, resting: 20_000 }

export type Payment = Extract<HostingCheckout, { kind: 'payment' }>

/** Outlives the screen: whoever comes back and orders anew would pay for two servers. */
const useAwaited = create<{ payment: Payment | null; buyer?: string }>(() => ({ payment: null }))
const setPayment = (payment: Payment | null) => useAwaited.setState({ payment })

/** Nobody waits for what another user of this computer has to pay. */
function setBuyer(buyer: string) {
  const known = useAwaited.getState().buyer
  if (known && known !== buyer) setPayment(null)
  useAwaited.setState({ buyer })
}

/**
 * Does what the user asked for under a name that keeps the button from doing it twice. A text that the action answers is
 * told with `done`, also to whoever has left the screen, and a refusal at once wherever the user looks. Answers whether
 * it was done.
 */
export type Run = (key: string, action: () => Promise<unknown> | undefined, done?: string) => Promise<boolean>

/** What the hosting screen knows, for as long as it is shown. */
export function useHosting() {
  const [snapshot, setSnapshot] = useState<HostingSnapshot>()
  const [jobs, setJobs] = useState<Jobs>({})
  const [error, setError] = useState('')
  const [notice, setNotice] = useState('')
  const [busy, setBusy] = useState<Readonly<Record<string, boolean>>>({})
  const { payment } = useAwaited()
  const [refreshing, setRefreshing] = useState(false)
  const tellWhenGone = useTellWhenGone()
  const inspected = useRef(new Set<string>())
  /** Being looked at just now. One that does not answer takes longer than the pause between two looks. */
  const looking = useRef(new Set<string>())

  const load = useCallback(async (force = false): Promise<HostingSnapshot | undefined> => {
    try {
      const loaded = await yelto.hostingSnapshot(force)
      if (!loaded) return undefined
      setSnapshot(loaded)
      setError('')
      setJobs((known) => mergeJobs(known, loaded.jobs))
      return loaded
    } catch (failure) {
      setError(errText(failure))
      return undefined
    }
  }, [])

  /** Looks at servers that may have changed since; `again`: at all of them. */
  const inspect = useCallback(
    async (servers: readonly HostingServer[] = [], again = false) => {
      const meant = servers.filter(
        (server) =>
          isUsable(server) &&
          (again ||
            (isOutdated(server.runtime) &&
              !looking.current.has(server.id) &&
              // Of one that stays unknown the look itself has failed.
              !(server.runtime.state === 'unknown' && inspected.current.has(server.id)))),
      )
      if (meant.length === 0) return
      const look = async ({ id }: HostingServer) => {
        looking.current.add(id)
        await yelto.hostingInspect(id).catch(() => {}) // it stays as it was
        looking.current.delete(id)
        inspected.current.add(id)
        // What is known of the others does not wait for one that is away.
        await load()
      }
      await Promise.all(meant.map(look))
    },
    [load],
  )

  const reload = useCallback(async (force: boolean) => inspect((await load(force))?.servers), [inspect, load])

  useEffect(() => {
    void reload(true)
    return yelto.onHostingProgress((event) => {
      setJobs((known) => withProgress(known, event))
      if (event.state !== 'running') void load()
    })
  }, [load, reload])

  const { account } = useAccountInfo()
  const owner = useRef(account)
  useEffect(() => {
    // The cloud was asked for somebody else, or for nobody.
    if (owner.current && owner.current.userId !== account?.userId) void reload(true)
    owner.current = account
    if (account?.userId) setBuyer(account.userId)
  }, [account, reload])

  const isWaiting =
    payment !== null || (snapshot?.servers.some((one) => one.source === 'cloud' && one.status === 'pending') ?? false)
  useEffect(() => {
    const timer = setInterval(() => void reload(isWaiting), isWaiting ? POLL_MS.waiting : POLL_MS.resting)
    return () => clearInterval(timer)
  }, [isWaiting, reload])

  const run: Run = async (key, action, done = '') => {
    setBusy((keys) => ({ ...keys, [key]: true }))
    setNotice('')
    try {
      const more = textOnly(await action())
      const told = more ? `${done}. ${more}` : done
      setNotice(told)
      if (more) tellWhenGone(told)
      await load(true)
      return true
    } catch (failure) {
      void tellUser(errText(failure))
      return false
    } finally {
      setBusy((keys) => ({ ...keys, [key]: false }))
    }
  }

  return {
    snapshot,
    jobs,
    error,
    notice,
    setNotice,
    busy,
    payment,
    setPayment,
    load,
    run,
    /** The user wants to see how things stand: an app may have crashed since its server was looked at. */
    async refresh() {
      setRefreshing(true)
      setNotice('')
      await inspect((await load(true))?.servers, true)
      setRefreshing(false)
    },
    refreshing,
    /** Nobody has told yet what runs there, but will. */
    isAwaited: ({ id, runtime }: HostingServer) => runtime.state === 'unknown' && !inspected.current.has(id),
  }
}
