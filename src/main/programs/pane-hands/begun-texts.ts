import type { Subsystem } from '#main/base/subsystem'
import type { Harness } from '#main/programs/harness'
import type { ProfileData } from '#main/window/profile-data'
import { BEGUN, type LeftInput } from '#shared/programs/terminals'

export interface BegunTextsDeps {
  harness: Pick<Harness, 'leftTexts'>
  stored: Pick<ProfileData, 'keepShared'>
}

/** What the user has begun to type into the agents of panes ends with them when he quits: their next programs get it. */
export function createBegunTexts({ harness, stored }: BegunTextsDeps) {
  let texts: ReturnType<typeof harness.leftTexts> = Promise.resolve([])
  const keep = ([paneId, draft]: Awaited<typeof texts>[number]) => {
    const left: LeftInput = { typed: { draft, submitted: [], forAgent: true }, at: 0 }
    return stored.keepShared('left-input', BEGUN + paneId, left)
  }
  return {
    quit: {
      first: [
        {
          name: 'begun-texts',
          run() {
            texts = harness.leftTexts()
          },
        },
      ],
      saves: [{ name: 'begun-texts', run: async () => Promise.all((await texts).map(keep)) }],
    },
  } satisfies Subsystem
}
