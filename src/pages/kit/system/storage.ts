// What a page keeps by itself, over restarts. Where it has no local storage, every start is like the first.

import { parsedOrNothing } from '#shared/base'

export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Nothing for what is not there, or is damaged. */
export const readStoredJson = (key: string): unknown => parsedOrNothing(readStored(key) ?? '')

/** `null` removes it. Whether it is stored now: the room may be used up. */
export function writeStored(key: string, value: string | null): boolean {
  try {
    if (value === null) localStorage.removeItem(key)
    else localStorage.setItem(key, value)
    return true
  } catch {
    return false
  }
}
