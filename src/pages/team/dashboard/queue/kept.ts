// What of the panel outlasts the page.

import { ofApplication, ofWindow } from '#pages/kit/system'
import { objectOrEmpty } from '#shared/base'
import type { Skips } from './order.ts'

const SKIP_TTL = 12 * 60 * 60 * 1000

export const keepMapOpen = (open: boolean): boolean => ofWindow.write('agent-queue:map', open ? '1' : '0')

export const keep = (name: 'skip' | 'morning-hidden', value: string): boolean =>
  ofApplication.write(`agent-queue:${name}`, value)

const readSkips = (): Skips =>
  Object.fromEntries(
    Object.entries(objectOrEmpty(ofApplication.readJson('agent-queue:skip'))).filter(
      (entry): entry is [string, number] => typeof entry[1] === 'number' && Date.now() - entry[1] < SKIP_TTL,
    ),
  )

export const readKept = () => ({
  mapOpen: ofWindow.read('agent-queue:map') === '1',
  skips: readSkips(),
  morningHidden: ofApplication.read('agent-queue:morning-hidden') ?? '',
})
