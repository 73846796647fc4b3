import type { Subsystem } from '#main/base/subsystem'
import { type Clock, systemClock } from '#main/base/timing'
import { FREEZE_MS, type Harness } from '#main/programs/harness'
import type { Terminals } from '#main/programs/terminals'
import type { ProfileData } from '#main/window/profile-data'
import { BEGUN, type LeftInput } from '#shared/programs/terminals'

export interface BegunTextsDeps {
  harness: Pick<Harness, 'leftTexts'>
  terminals: Pick<Terminals, 'on'>
  stored: Pick<ProfileData, 'keepShared'>
  clock?: Pick<Clock, 'after'>
}

type Texts = Awaited<ReturnType<Harness['leftTexts']>>

/** What agents have not taken up of the user's words is for their next programs, after a quit or an update. */
export function createBegunTexts({ harness, terminals, stored, clock = systemClock }: BegunTextsDeps) {
  let atQuit: Promise<Texts> | undefined
  let keptPanes = new Set<string>()
  let lapse: ReturnType<Clock['after']> | undefined

  function put(paneId: string, draft?: string) {
    const left: LeftInput | undefined =
      draft === undefined ? undefined : { typed: { draft, submitted: [], forAgent: true }, at: 0 }
    return stored.keepShared('left-input', BEGUN + paneId, left)
  }

  /** In place of what was kept before: since then it may have been sent. */
  async function keep(texts: Texts) {
    const outdated = keptPanes
    keptPanes = new Set(texts.map(([paneId]) => paneId))
    const gone = [...outdated].filter((paneId) => !keptPanes.has(paneId))
    await Promise.all([...gone.map((paneId) => put(paneId)), ...texts.map(([paneId, text]) => put(paneId, text))])
  }

  function collect(): Promise<Texts> {
    lapse?.cancel()
    return harness.leftTexts()
  }

  // Its input line still has the text.
  terminals.on('adopted', (paneId) => void put(paneId).catch((error) => console.warn('[begun-texts]', error)))

  const subsystem = {
    quit: {
      first: [
        {
          name: 'begun-texts',
          run() {
            atQuit = collect()
          },
        },
      ],
      // When no window can be shown any more, nothing comes first. The programs may go on, and then end with the computer.
      saves: [{ name: 'begun-texts', run: async () => keep(await (atQuit ?? collect())) }],
    },
  } satisfies Subsystem

  return {
    ...subsystem,
    /** An update is about to end the programs. If it doesn't, the texts are still in their input lines. */
    async keepForUpdate() {
      const texts = collect()
      lapse = clock.after(FREEZE_MS, () => void keep([]).catch((error) => console.warn('[begun-texts]', error)))
      await keep(await texts)
    },
  }
}

export type BegunTexts = ReturnType<typeof createBegunTexts>
