import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { afterAll, afterEach, beforeAll, beforeEach } from 'vitest'
import { withDeadline } from '#shared/base'
import { type AgentHome, createAgentHome } from '../../agents/home.ts'
import {
  createPlace,
  launch,
  type Place,
  type RunningApplication,
  type StartOptions,
  startApplication,
} from './application.ts'
import { startDisplay, type TestDisplay } from './display.ts'
import { leaveEvidence } from './evidence.ts'

/** Many times what quitting may take: a process that is still there by then hangs. */
const END_MS = 30_000

interface JourneyOptions {
  /** Width and height of the screen; false runs the application without one. */
  screen?: `${number}x${number}` | false
  /** Width and height of a second screen, to the right of the first. */
  secondScreen?: `${number}x${number}`
  /** The tests of the file go on in one place with one application, which `beforeAll` starts. */
  shared?: boolean
}

type Launch = Pick<StartOptions, 'env' | 'args' | 'cwd' | 'program'>

interface Launched {
  child: ChildProcess
  log(): string
}

async function end({ child }: Launched): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return
  const ended = once(child, 'exit')
  child.kill('SIGTERM')
  await withDeadline(ended, END_MS, () => {
    child.kill('SIGKILL')
    throw new Error('The application did not quit')
  })
}

/**
 * The set-up of a file of journeys; call it at the top. Each test gets fresh folders, and whatever it started is ended
 * after it. A test that fails leaves pictures of all windows and the log in `test-results/`.
 */
export function createJourney({ screen = '1400x900', secondScreen, shared = false }: JourneyOptions = {}) {
  let display: TestDisplay | undefined
  let place: Place
  let agents: AgentHome | undefined
  let application: RunningApplication | undefined
  let launched: Launched[] = []

  const setUp = () => {
    place = createPlace()
  }
  const cleanUp = async () => {
    try {
      await Promise.all(launched.map(end))
    } finally {
      agents?.remove()
      place.remove()
      agents = undefined
      application = undefined
      launched = []
    }
  }

  beforeAll(async () => {
    if (screen) display = await startDisplay(`${screen}x24`, ...(secondScreen ? [`${secondScreen}x24`] : []))
    if (shared) setUp()
  })
  beforeEach(() => {
    if (!shared) setUp()
  })
  afterEach(async ({ task }) => {
    if (task.result?.state === 'fail') {
      await leaveEvidence(task, application?.pages() ?? [], launched.map(({ log }) => log()).join('\n'))
    }
    if (!shared) await cleanUp()
  })
  afterAll(async () => {
    if (shared) await cleanUp()
    await display?.close()
  })

  return {
    get place() {
      return place
    },
    /** The value of DISPLAY. */
    get display() {
      return display?.name
    },
    /** A home folder with the stand-ins for the agent programs; start with its `env`. */
    get agents() {
      agents ??= createAgentHome()
      return agents
    },
    /** The application that was started last. */
    get application() {
      if (!application) throw new Error('No application was started')
      return application
    },
    /** Starts the application and waits for its main window. */
    async start(options: Launch = {}): Promise<RunningApplication> {
      application = await startApplication({ place, display: display?.name, ...options })
      launched.push({ child: application.process, log: application.log })
      return application
    },
    /** Starts a process of the application and waits for nothing. */
    launch(options: Launch = {}): Launched {
      const started = launch({ place, display: display?.name, ...options })
      launched.push(started)
      return started
    },
  }
}
