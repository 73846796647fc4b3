import { isRecord, onlyTexts } from '#shared/base'
import { atomicJsonFile } from '#shared/platform'
import type { AndroidPrefs, IosPrefs } from '../driver.ts'

/** What is remembered of all phones. */
interface Stored {
  ios: Record<string, IosPrefs>
  android: Record<string, AndroidPrefs>
  /** A phone pane was shown once: from then on agents get the phone's tools. */
  used: boolean
  /** The names that the user gave. */
  names: Record<string, string>
  /** The phones' own names. Before a phone is connected it tells none, and an iPhone only by cable. */
  ownNames: Record<string, string>
  /** The phones that he has let go of. */
  released: string[]
}

const EMPTY: Stored = { ios: {}, android: {}, used: false, names: {}, ownNames: {}, released: [] }

const records = (value: unknown): Record<string, object> =>
  Object.fromEntries(Object.entries(isRecord(value) ? value : {}).filter(([, entry]) => isRecord(entry))) as Record<
    string,
    object
  >

const texts = (value: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string',
    ),
  )

const normalize = (value: unknown): Stored | null =>
  isRecord(value)
    ? {
        ios: records(value.ios),
        android: records(value.android),
        used: value.used === true,
        names: texts(value.names),
        ownNames: texts(value.ownNames),
        released: onlyTexts(value.released),
      }
    : null

export type PhonePrefs = ReturnType<typeof createPhonePrefs>

/** The phones' file. Everything but `load` waits for that. */
export function createPhonePrefs(path: string) {
  const file = atomicJsonFile<Stored>(path, {
    fallback: () => ({ ...EMPTY }),
    normalize,
  })
  let stored: Stored = { ...EMPTY }
  let loaded: Promise<void> | undefined

  const save = () => void file.keep(stored)

  return {
    load(): Promise<void> {
      loaded ??= file.load().then((value) => {
        stored = value
      })
      return loaded
    },
    of: <Os extends 'ios' | 'android'>(os: Os, id: string): Stored[Os][string] =>
      (stored[os][id] ?? {}) as Stored[Os][string],
    all: <Os extends 'ios' | 'android'>(os: Os) => Object.entries(stored[os]) as [id: string, Stored[Os][string]][],
    set(os: 'ios' | 'android', id: string, prefs: AndroidPrefs & IosPrefs) {
      stored[os] = { ...stored[os], [id]: prefs }
      save()
    },
    nameOf: (id: string): string | undefined => stored.names[id] ?? stored.ownNames[id],
    keepOwnName(id: string, name: string) {
      if (stored.ownNames[id] === name) return
      stored.ownNames = { ...stored.ownNames, [id]: name }
      save()
    },
    /** An empty name brings back the phone's own. */
    rename(id: string, name: string) {
      const { [id]: _, ...others } = stored.names
      stored.names = name ? { ...others, [id]: name } : others
      save()
    },
    released: () => stored.released,
    setReleased(id: string, released: boolean) {
      if (stored.released.includes(id) === released) return
      stored.released = released ? [...stored.released, id] : stored.released.filter((each) => each !== id)
      save()
    },
    /** What was changed so far lies in the file. */
    saved: () => file.flush().catch(() => {}),
    used: () => stored.used,
    markUsed() {
      stored.used = true
      save()
    },
  }
}
