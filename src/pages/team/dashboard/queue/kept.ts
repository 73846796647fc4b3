// What of the panel outlasts the page.

import { readStored, readStoredJson, writeStored } from '#pages/kit/system'
import { objectOrEmpty } from '#shared/base'
import type { Skips } from './order.ts'

const SKIP_TTL = 12 * 60 * 60 * 1000

type Name = 'map' | 'skip' | 'morning-hidden'

const keyOf = (name: Name) => `agent-queue:${name}`

export const keep = (name: Name, value: string): boolean => writeStored(keyOf(name), value)

const readSkips = (): Skips =>
  Object.fromEntries(
    Object.entries(objectOrEmpty(readStoredJson(keyOf('skip')))).filter(
      (entry): entry is [string, number] => typeof entry[1] === 'number' && Date.now() - entry[1] < SKIP_TTL,
    ),
  )

export const readKept = () => ({
  mapOpen: readStored(keyOf('map')) === '1',
  skips: readSkips(),
  morningHidden: readStored(keyOf('morning-hidden')) ?? '',
})
