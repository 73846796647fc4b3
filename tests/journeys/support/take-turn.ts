// Runs before each file of journeys. A journey is a whole application with its browser, and too many at once only
// starve each other. So a file waits here for a free turn, whichever run or checkout on this machine holds the others.
import { once } from 'node:events'
import { createServer, type Server } from 'node:net'
import { availableParallelism, cpus } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll } from 'vitest'
// Loads the driver of the browser and whatever else a journey needs while the file waits, not during its turn.
import './agents.ts'

/** So many journeys run however busy the machine is. */
const TURNS = Math.min(8, Math.max(1, Math.round(availableParallelism() * 0.6)))
/** Journeys also wait for timers and windows: more of them run while cores rest, at most one for each core. */
const MOST_TURNS = Math.min(9, Math.max(TURNS, availableParallelism()))
const RESTING_CORES = 0.5
/** The start of an application shows in it, so that the next file to begin knows of the last one. */
const LOOK_MS = 5000
/** A turn is a port that is listened on, which the system frees however its holder ends. Below those of `freePort`. */
const FIRST_PORT = 11_990
/** Whoever has this one looks for resting cores. Others wait: a quiet moment lets one file begin, not all. */
const LOOKOUT_PORT = FIRST_PORT + 9
const POLL_MS = 100

/** Nothing when all of them are taken. */
async function take(first: number, count = 1): Promise<Server | undefined> {
  for (let port = first; port < first + count; port++) {
    const server = createServer().listen(port, '127.0.0.1')
    try {
      await once(server, 'listening')
      return server.unref()
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
    }
  }
}

/** The milliseconds that all cores together have rested. */
const restedMs = () => cpus().reduce((sum, { times }) => sum + times.idle, 0)

async function takeTurn(): Promise<Server> {
  let lookout: Server | undefined
  let look = { at: 0, rested: 0 }
  try {
    for (;;) {
      const turn = await take(FIRST_PORT, TURNS)
      if (turn) return turn
      const now = { at: Date.now(), rested: restedMs() }
      if (!lookout) {
        lookout = await take(LOOKOUT_PORT)
        look = now
      } else if (now.at - look.at >= LOOK_MS) {
        const areResting = now.rested - look.rested >= RESTING_CORES * (now.at - look.at)
        const extra = areResting && (await take(FIRST_PORT + TURNS, MOST_TURNS - TURNS))
        if (extra) return extra
        look = now
      }
      await sleep(POLL_MS)
    }
  } finally {
    lookout?.close()
  }
}

const turn = await takeTurn()
afterAll(() => void turn.close())
