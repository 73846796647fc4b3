// What of the panel outlasts the page. A storage that fails leaves it as it is at first.

import { objectOrEmpty } from '#shared/forms'
import type { Skips } from './order.ts'

const SKIP_TTL = 12 * 60 * 60 * 1000

type Name = 'map' | 'skip' | 'morning-hidden'

const read = (name: Name): string => {
  try {
    return localStorage.getItem(`agent-queue:${name}`) ?? ''
  } catch {
    return ''
  }
}

export function keep(name: Name, value: string): void {
  try {
    localStorage.setItem(`agent-queue:${name}`, value)
  } catch {
    // It holds until the page is loaded anew.
  }
}

function readSkips(): Skips {
  try {
    const kept = Object.entries(objectOrEmpty(JSON.parse(read('skip') || '{}')))
    return Object.fromEntries(
      kept.filter(
        (entry): entry is [string, number] => typeof entry[1] === 'number' && Date.now() - entry[1] < SKIP_TTL,
      ),
    )
  } catch {
    return {}
  }
}

export const readKept = () => ({
  mapOpen: read('map') === '1',
  skips: readSkips(),
  morningHidden: read('morning-hidden'),
})
