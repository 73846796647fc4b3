import { idOrNothing, objectOrEmpty, onlyObjects } from '#shared/base'
import { atomicJsonFile } from '#shared/platform'
import type { AccountUse } from '#shared/programs/limits'
import { builtinAccountId } from '#shared/programs/network'
import { isOfModel } from './models.ts'

/** Screens and messages round the time of a reset. */
const SAME_RESET_MS = 600_000
/** An account that was at a limit without an end may serve again whenever its owner allows that. */
const WITHOUT_END_MS = 3_600_000

interface Refusal {
  accountId: string
  /** who was signed in to that account of Codex */
  signedInAs?: string
  /** only this model was refused */
  model?: string
  until: number
  /** names the limit, which may be told several times */
  key?: string
}

interface RefusalFile {
  v: 1
  refusals: Refusal[]
}

function normalize(value: unknown): RefusalFile {
  const refusals = onlyObjects(objectOrEmpty(value).refusals).flatMap((entry): Refusal[] => {
    const { until } = entry
    const accountId = idOrNothing(entry.accountId)
    const [signedInAs, model, key] = [entry.signedInAs, entry.model, entry.key].map(idOrNothing)
    if (!accountId || typeof until !== 'number') return []
    return [{ accountId, ...(signedInAs && { signedInAs }), ...(model && { model }), until, ...(key && { key }) }]
  })
  return { v: 1, refusals }
}

export const isSameReset = (at: number, other: number): boolean => Math.abs(at - other) <= SAME_RESET_MS

/** `signedInAs`: to the program of a pane, which keeps its login. Without it, who is signed in to Codex now. */
export interface ServedUse extends AccountUse {
  signedInAs?: string
}

/**
 * Which accounts have refused to work, and until when. A vendor's answer on usage may be old, and knows nothing of the
 * limits of an organisation. Kept on disk: a limit outlasts the application. `codexSignedInAs` names who is signed in to an
 * account of Codex: the next one has limits of his own.
 */
export function createRefusals(path: string, codexSignedInAs: (accountId: string) => string | undefined) {
  const file = atomicJsonFile<RefusalFile>(path, { fallback: () => normalize({}), normalize, backup: false })
  function whose({ provider, accountId = '', signedInAs }: ServedUse) {
    const id = accountId || builtinAccountId(provider)
    const login = provider === 'codex' ? (signedInAs ?? codexSignedInAs(id)) : undefined
    return { accountId: id, ...(login && { signedInAs: login }) }
  }
  /** Where nobody can tell who was signed in, the limit counts for whoever is. */
  const isOf = (use: ServedUse) => {
    const { accountId, signedInAs } = whose(use)
    return (refusal: Refusal) =>
      refusal.accountId === accountId && (!signedInAs || (refusal.signedInAs ?? signedInAs) === signedInAs)
  }
  let known: Refusal[] | undefined
  const present = () => {
    known = (known ?? file.loadSync().refusals).filter(({ until }) => until > Date.now())
    return known
  }
  function keep(refusals: Refusal[]) {
    known = refusals
    void file.keep({ v: 1, refusals })
  }
  const concerns = (use: ServedUse) => {
    const isHis = isOf(use)
    return (refusal: Refusal) => isHis(refusal) && (!refusal.model || isOfModel(refusal.model, use.model ?? ''))
  }

  return {
    /**
     * `model` only when the limit is that of one model. False: it was another account's, as a conversation still tells that has
     * gone on from there.
     */
    note(use: ServedUse, resetsAt: number | undefined, key?: string): boolean {
      const refusals = present()
      const told = key && refusals.find((refusal) => refusal.key === key)
      if (told) return isOf(use)(told)
      const until = resetsAt ?? Date.now() + WITHOUT_END_MS
      const { model } = use
      keep([...refusals, { ...whose(use), ...(model && { model }), until, ...(key && { key }) }])
      return true
    },

    /** When the last of the account's limits ends; nothing while there is none. */
    endOf(use: ServedUse): number | undefined {
      const ends = present()
        .filter(concerns(use))
        .map(({ until }) => until)
      return ends.length > 0 ? Math.max(...ends) : undefined
    },

    /** The limit that is reset then has stopped another account, or another model, and not this one. */
    isOfOthers(use: ServedUse, resetsAt: number): boolean {
      const refusals = present()
      return refusals.some(({ until }) => isSameReset(until, resetsAt)) && !refusals.some(concerns(use))
    },

    /** The account has served this model: whatever limit it had is over. */
    served(use: ServedUse): void {
      const refusals = present()
      const isOver = concerns(use)
      const left = refusals.filter((refusal) => !isOver(refusal))
      if (left.length < refusals.length) keep(left)
    },

    settled: () => file.flush(),
  }
}
