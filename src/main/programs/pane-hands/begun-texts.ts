import type { Subsystem } from '#main/base/subsystem'
import type { Harness } from '#main/programs/harness'
import type { ProfileData } from '#main/window/profile-data'
import type { LeftInput } from '#shared/programs/terminals'

export interface BegunTextsDeps {
  harness: { prompts: Pick<Harness['prompts'], 'begunTexts'> }
  stored: Pick<ProfileData, 'keepShared'>
}

/** What the user has begun to type into the agents of panes ends with them when he quits: their next programs get it. */
export function createBegunTexts({ harness, stored }: BegunTextsDeps) {
  let texts: ReturnType<typeof harness.prompts.begunTexts> = []
  const keep = ([paneId, draft]: (typeof texts)[number]) => {
    const left: LeftInput = { typed: { draft, submitted: [], forAgent: true }, at: 0 }
    return stored.keepShared('left-input', paneId, left)
  }
  return {
    quit: {
      first: [
        {
          name: 'begun-texts',
          run() {
            texts = harness.prompts.begunTexts()
          },
        },
      ],
      saves: [{ name: 'begun-texts', run: () => Promise.all(texts.map(keep)) }],
    },
  } satisfies Subsystem
}
