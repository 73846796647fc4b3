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
    const accountId = idOrNothing(entry.accountId)
    const [model, key] = [idOrNothing(entry.model), idOrNothing(entry.key)]
    if (!accountId || typeof entry.until !== 'number') return []
    return [{ accountId, ...(model && { model }), until: entry.until, ...(key && { key }) }]
  })
  return { v: 1, refusals }
}

export const isSameReset = (at: number, other: number): boolean => Math.abs(at - other) <= SAME_RESET_MS

/**
 * Which accounts have refused to work, and until when. A vendor's answer on usage may be old, and knows nothing of the
 * limits of an organisation. Kept on disk: a limit outlasts the application. `codexSignedInAs` names who is signed in to an
 * account of Codex: the next one has limits of his own.
 */
export function createRefusals(path: string, codexSignedInAs: (accountId: string) => string | undefined) {
  const file = atomicJsonFile<RefusalFile>(path, { fallback: () => normalize({}), normalize, backup: false })
  function accountOf({ provider, accountId = '' }: AccountUse): string {
    const id = accountId || builtinAccountId(provider)
    const signedInAs = provider === 'codex' && codexSignedInAs(id)
    return signedInAs ? `${id} ${signedInAs}` : id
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
  const concerns = (use: AccountUse) => {
    const accountId = accountOf(use)
    return (refusal: Refusal) =>
      refusal.accountId === accountId && (!refusal.model || isOfModel(refusal.model, use.model ?? ''))
  }

  return {
    /** `model` only when the limit is that of one model. */
    note(use: AccountUse, resetsAt: number | undefined, key?: string): void {
      const refusals = present()
      if (key && refusals.some((refusal) => refusal.key === key)) return
      const until = resetsAt ?? Date.now() + WITHOUT_END_MS
      const { model } = use
      keep([...refusals, { accountId: accountOf(use), ...(model && { model }), until, ...(key && { key }) }])
    },

    /** When the last of the account's limits ends; nothing while there is none. */
    endOf(use: AccountUse): number | undefined {
      const ends = present()
        .filter(concerns(use))
        .map(({ until }) => until)
      return ends.length > 0 ? Math.max(...ends) : undefined
    },

    /** The limit that is reset then has stopped another account, or another model, and not this one. */
    isOfOthers(use: AccountUse, resetsAt: number): boolean {
      const refusals = present()
      return refusals.some(({ until }) => isSameReset(until, resetsAt)) && !refusals.some(concerns(use))
    },

    /** The account has served this model: whatever limit it had is over. */
    served(use: AccountUse): void {
      const refusals = present()
      const left = refusals.filter((refusal) => !concerns(use)(refusal))
      if (left.length < refusals.length) keep(left)
    },

    settled: () => file.flush(),
  }
}
