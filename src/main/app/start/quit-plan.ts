import { clearInstanceMark, instancePath } from '#main/base/platform'
import type { Life, QuitPhase } from '#main/base/subsystem'
import { platform } from '#shared/platform'
import type { QuitPlan } from './quit.ts'
import type { Subsystems } from './subsystems.ts'

const log = (step: string, error: unknown) => console.error(`[quit] ${step}:`, error)

const stepsIn = (all: Subsystems['all'], phase: QuitPhase) => all.flatMap(({ quit }) => quit?.[phase] ?? [])

/**
 * The end when no window can be shown any more. The user has not asked for it: the programs of panes go on, and the
 * instance mark stays, so that the next start treats it as one after a crash.
 */
export const abandonPlan = ({ all, terminals }: Subsystems, life: Life): QuitPlan => ({
  hide: terminals.linger,
  kills: [],
  saves: stepsIn(all, 'saves'),
  sweep: [],
  finals: [],
  exit: () => life.leave(1),
  log,
})

/** Everything that happens at the end. */
export function quitPlan({ all, shell, stored }: Subsystems, life: Life): QuitPlan {
  const asked = Date.now()
  const stepsOf = (phase: QuitPhase) => stepsIn(all, phase)
  const runAtOnce = (phase: 'first' | 'last') => {
    for (const { name, run } of stepsOf(phase)) {
      try {
        run()
      } catch (error) {
        log(name, error)
      }
    }
  }

  /** Pages hand over their last changes when they close; then nothing needs the desktop any more. */
  async function closePages() {
    await shell.closeWindows()
    await Promise.all([stored.flush(), shell.placesSaved()])
    await shell.closeDesktop()
  }

  return {
    hide() {
      runAtOnce('first')
      shell.hideWindows()
    },
    kills: stepsOf('kills'),
    saves: [...stepsOf('saves'), { name: 'pages', run: closePages }],
    sweep: [
      {
        name: 'markedLeftovers',
        run: () => platform.killMarked?.(`YELTO_CONTROL_FILE=${instancePath('control.json')}`),
      },
    ],
    finals: [
      { name: 'instanceMark', run: clearInstanceMark },
      ...stepsOf('finals'),
      { name: 'desktop', run: shell.closeDesktop },
    ],
    exit(code) {
      runAtOnce('last')
      console.log(`[quit] выход за ${Date.now() - asked} мс`)
      life.leave(code)
    },
    log,
  }
}
