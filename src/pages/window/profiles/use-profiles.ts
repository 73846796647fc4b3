import { useCallback, useEffect, useRef, useState } from 'react'
import { messageOf } from '#shared/base'
import type { CollisionChoice, ProfileCopy, ProfilesSnapshot, ProfileView } from '#shared/window/profiles'
import { useProfileStore } from './store.ts'

const REFRESH_MS = 3000

export type View = { kind: 'list' | 'create' } | { kind: 'copy' | 'rename' | 'delete' | 'switch'; target: ProfileView }

/** What the fields of the create, import and rename views hold. */
export interface Draft {
  name: string
  emoji: string
  /** id of the source profile; empty for none */
  copyFrom: string
  chosen: ReadonlySet<string>
  /** What the user has to decide before the import */
  collisions: ProfileCopy['collisions']
}

const EMPTY_DRAFT: Draft = { name: '', emoji: '', copyFrom: '', chosen: new Set(), collisions: [] }

/** State and operations of the profiles dialog. */
export function useProfiles() {
  const [snapshot, setSnapshot] = useState<ProfilesSnapshot>()
  const [view, setView] = useState<View>({ kind: 'list' })
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const [notice, setNotice] = useState('')
  const [sizes, setSizes] = useState<Record<string, number>>({})
  const [draft, setDraft] = useState(EMPTY_DRAFT)
  const taken = useRef(0)

  const take = useCallback((next: ProfilesSnapshot) => {
    taken.current++
    setSnapshot(next)
    useProfileStore.getState().take(next)
  }, [])

  const refresh = useCallback(async () => {
    const before = taken.current
    const next = await yelto.profilesList()
    // an answer that was under way while an operation brought a newer one would bring back a deleted profile
    if (taken.current === before) take(next)
  }, [take])

  useEffect(() => {
    refresh().catch((failure) => setError(messageOf(failure)))
    const timer = setInterval(() => refresh().catch(() => {}), REFRESH_MS)
    return () => clearInterval(timer)
  }, [refresh])

  const show = (next: View, fields: Partial<Draft> = {}) => {
    setError('')
    setDraft({ ...EMPTY_DRAFT, ...fields })
    setView(next)
  }
  const backToList = () => show({ kind: 'list' })

  const run = async (operation: () => Promise<void>) => {
    setBusy(true)
    setError('')
    try {
      await operation()
    } catch (failure) {
      setError(messageOf(failure))
    } finally {
      setBusy(false)
    }
  }

  const askSize = async (id: string) => {
    const size = await yelto.profilesSize(id).catch(() => 0)
    setSizes((known) => ({ ...known, [id]: size }))
  }

  /** Ends in the list, whichever way it went. */
  const open = async (id: string) => {
    setNotice('Открываю профиль…')
    try {
      const answer = await yelto.profilesSwitch(id)
      if (!answer.ok) throw new Error(answer.error || 'Открыть профиль не удалось')
      setNotice(answer.running ? 'Окно профиля поднято.' : 'Профиль открыт в отдельном окне.')
      await refresh().catch(() => {})
    } catch (failure) {
      setNotice('')
      throw failure
    } finally {
      backToList()
    }
  }

  return {
    snapshot,
    view,
    busy,
    error,
    notice,
    sizes,
    draft,
    edit: (change: Partial<Draft>) => setDraft((old) => ({ ...old, ...change })),
    backToList,

    toggle(category: string) {
      const chosen = new Set(draft.chosen)
      if (!chosen.delete(category)) chosen.add(category)
      setDraft({ ...draft, chosen, collisions: [] })
    },

    showCreate() {
      setNotice('')
      show({ kind: 'create' })
    },
    showCopy(target: ProfileView) {
      const source = snapshot?.profiles.find(({ id }) => id !== target.id)
      show({ kind: 'copy', target }, { copyFrom: source?.id ?? '' })
    },
    showRename: (target: ProfileView) => show({ kind: 'rename', target }, { name: target.name, emoji: target.emoji }),
    showDelete(target: ProfileView) {
      void askSize(target.id)
      show({ kind: 'delete', target })
    },
    showSwitch: (target: ProfileView) => show({ kind: 'switch', target }),

    async reveal(id: string) {
      void askSize(id)
      const opened = await yelto.profilesReveal(id).catch(() => false)
      if (!opened) setError('Папку профиля открыть не удалось')
    },

    open: (id: string) => run(() => open(id)),

    create: (enter: boolean) =>
      run(async () => {
        const { name, emoji, copyFrom, chosen } = draft
        const answer = await yelto.profilesCreate({
          name,
          emoji,
          ...(copyFrom && { copyFrom }),
          categories: [...chosen],
        })
        take(answer.snapshot)
        if (enter) await open(answer.id)
        else {
          setNotice(`Профиль «${name.trim() || 'Новый профиль'}» создан.`)
          backToList()
        }
        setError(answer.copy.errors.join('\n'))
      }),

    copy: (target: ProfileView, choice?: CollisionChoice) =>
      run(async () => {
        const order = { from: draft.copyFrom, to: target.id, categories: [...draft.chosen] }
        const answer = await yelto.profilesCopy({ ...order, ...(choice && { collisions: choice }) })
        const { copied, empty, errors, collisions } = answer
        setDraft({ ...draft, collisions })
        if (collisions.length > 0) return
        await refresh().catch(() => {})
        if (errors.length > 0) {
          const whole = copied.filter((label) => !errors.some((line) => line.startsWith(`${label}: `)))
          return setError([...errors, ...(whole.length > 0 ? [`Перенесено: ${whole.join(', ')}.`] : [])].join('\n'))
        }
        const leftOut = empty.length > 0 ? ` Пусто в источнике: ${empty.join(', ')}.` : ''
        setNotice(
          copied.length > 0
            ? `Перенесено в «${target.name}»: ${copied.join(', ')}.${leftOut}`
            : 'Переносить было нечего — в источнике этих данных нет.',
        )
        backToList()
      }),

    rename: (target: ProfileView) =>
      run(async () => {
        take(await yelto.profilesRename({ id: target.id, name: draft.name, emoji: draft.emoji }))
        backToList()
      }),

    remove: (target: ProfileView) =>
      run(async () => {
        try {
          const answer = await yelto.profilesDelete(target.id)
          if (!answer.ok) throw new Error(answer.error || 'Удалить не удалось')
          take(answer.snapshot)
          setNotice(`Профиль «${target.name}» удалён вместе с данными.`)
        } catch (failure) {
          setNotice('')
          await refresh().catch(() => {}) // it may have left the list although its folder stayed
          throw failure
        } finally {
          backToList()
        }
      }),
  }
}

export type ProfilesDialog = ReturnType<typeof useProfiles>
