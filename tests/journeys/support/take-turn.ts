// Runs before each file of journeys. A journey is a whole application with its browser, and too many at once only
// starve each other. So a file waits here for a free turn, whichever run or checkout on this machine holds the others.
import { once } from 'node:events'
import { createServer, type Server } from 'node:net'
import { availableParallelism } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll } from 'vitest'
// Loads the driver of the browser and whatever else a journey needs while the file waits, not during its turn.
import './agents.ts'

/** A journey also waits for timers and windows: five on eight cores leave hardly any idle. */
const TURNS = Math.min(8, Math.max(1, Math.round(availableParallelism() * 0.6)))
/** A turn is a port that is listened on, which the system frees however its holder ends. Below those of `freePort`. */
const FIRST_PORT = 11_990
const POLL_MS = 100

async function takeTurn(): Promise<Server> {
  for (;;) {
    for (let turn = 0; turn < TURNS; turn++) {
      const server = createServer().listen(FIRST_PORT + turn, '127.0.0.1')
      try {
        await once(server, 'listening')
        return server.unref()
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error
      }
    }
    await sleep(POLL_MS)
  }
}

const turn = await takeTurn()
afterAll(() => void turn.close())
