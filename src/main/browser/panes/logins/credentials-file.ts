import { fields, idOrNothing, objectOrEmpty, onlyTexts, serialQueue, text, wholeNumber } from '#shared/base'
import type { SavedLoginView } from '#shared/browser'
import { PRIVATE_FILE, readWithBackup, writeJsonAtomic } from '#shared/platform'

export const MAX_ITEMS = 500

export interface SavedLogin extends Omit<SavedLoginView, 'empty'> {
  /** The sealed password; empty for none. */
  secret: string
}

export interface CredentialsFile {
  version: 1
  /** False: the secrets are only base64. Such files are read, and sealed as soon as that is possible. */
  encrypted: boolean
  items: SavedLogin[]
  /** "<profile id>|<origin>" */
  never: string[]
}

const countOrNothing = (value: unknown) => wholeNumber(value) || undefined

/** Checks a saved login. Also puts the fields in their order, and drops the empty optional ones. */
export const savedLogin = fields<SavedLogin>({
  id: text,
  profileId: text,
  origin: text,
  username: text,
  note: idOrNothing,
  createdAt: wholeNumber,
  updatedAt: wholeNumber,
  secret: text,
  lastUsedAt: countOrNothing,
  timesUsed: countOrNothing,
})

const isWhole = (item: unknown) =>
  ['id', 'profileId', 'origin', 'username', 'secret'].every((name) => typeof objectOrEmpty(item)[name] === 'string')

function normalize(value: unknown): CredentialsFile {
  const { encrypted, items, never } = objectOrEmpty(value)
  const whole = (Array.isArray(items) ? items : []).filter(isWhole).slice(0, MAX_ITEMS)
  return { version: 1, encrypted: encrypted === true, items: whole.map(savedLogin), never: onlyTexts(never) }
}

/** What is held in memory is the truth. A file that could not be read is never written over. */
export async function openCredentialsFile(path: string) {
  const writes = serialQueue()
  const { value, blocked } = await readWithBackup(path, normalize)
  let file = value ?? normalize({})

  return {
    current: () => file,
    /** The change holds at once; the promise tells whether it reached the disk. */
    async change(changes: Partial<CredentialsFile>): Promise<void> {
      if (blocked) throw new Error(`${path} не прочитан (занят или нет доступа) — запись отменена`)
      file = { ...file, ...changes }
      // No backup: it would keep deleted passwords, and those of the time before they were sealed.
      await writes.run(() => writeJsonAtomic(path, file, { backup: false, mode: PRIVATE_FILE }))
    },
    written: () => writes.run(() => {}),
  }
}
