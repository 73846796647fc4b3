// @vitest-environment happy-dom

import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { fakeBridge } from '#bridge/testing'
import { clickNewcomer, renderPage } from '#pages/kit/ui/testing'
import { useCommunity } from '#pages/model/community'
import { OnlineStrip, PeopleOnline } from './people.tsx'

test.each([
  ['strip', OnlineStrip],
  ['column', PeopleOnline],
])('in the %s, a click writes to nobody who has just come under the pointer', async (_, People) => {
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(800)
  const rtRequest = vi.fn(() => new Promise<never>(() => {}))
  fakeBridge({ rtRequest })
  useCommunity.setState({
    me: { id: 1, nick: 'anna' },
    profiles: { 2: { id: 2 } },
    presence: { 2: { status: 'online', work: undefined } },
  })
  const person = (await renderPage(<People />)).querySelector('button')!
  await clickNewcomer(person)
  expect(rtRequest).not.toHaveBeenCalled()
  await act(async () => person.click())
  expect(rtRequest).toHaveBeenCalledWith({ t: 'dm.open', user: 2 })
})
