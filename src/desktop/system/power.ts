import { createEvents } from '#shared/base'
import { type BusSignal, connectBus, sessionBusPath, systemBusPath } from '../protocol/dbus.ts'
import type { Power, WindowHost } from '../types.ts'

const TICK_MS = 5_000
/** A clock that jumped this far means that the machine slept. */
const SLEPT_MS = 30_000

interface PowerEvents {
  suspend: []
  resume: []
  lock: []
  unlock: []
}

/** Sleep comes from the login manager, locks from it or the screen saver, whichever the desktop has. */
export function watchPower(windows: Pick<WindowHost, 'on'>): Power {
  const events = createEvents<PowerEvents>('desktop')
  let locked = false
  let asleep = false
  /** Somebody has asked for the lock. Not every locker tells that it has one, or that it has ended. */
  let isAsked = false

  const setLocked = (now: boolean) => {
    isAsked = false
    if (now === locked) return
    locked = now
    events.emit(now ? 'lock' : 'unlock')
  }
  const setAsleep = (now: boolean) => {
    if (now === asleep) return
    asleep = now
    events.emit(now ? 'suspend' : 'resume')
  }

  const hear = ({ name, values }: BusSignal) => {
    if (name === 'org.freedesktop.login1.Manager.PrepareForSleep') setAsleep(values[0] === true)
    else if (name === 'org.freedesktop.login1.Session.Lock' && !locked) {
      setLocked(true)
      isAsked = true
    } else if (name === 'org.freedesktop.login1.Session.Unlock') setLocked(false)
    else if (name.endsWith('.ScreenSaver.ActiveChanged')) setLocked(values[0] === true)
  }
  const listen = async (path: string | undefined, rules: string[]) => {
    const bus = await connectBus(path)
    // One listener a connection: each rule would otherwise hear the signals of all.
    for (const [index, rule] of rules.entries()) await bus.onSignal(rule, index === 0 ? hear : () => {})
  }
  // A container or a bare window manager has neither; then only the clock tells.
  listen(systemBusPath(), [
    "type='signal',interface='org.freedesktop.login1.Manager',member='PrepareForSleep'",
    "type='signal',interface='org.freedesktop.login1.Session'",
  ]).catch(() => {})
  listen(sessionBusPath(), ["type='signal',member='ActiveChanged'"]).catch(() => {})

  // Nobody gets to a window behind a lock.
  windows.on('focusChanged', (focused) => focused && isAsked && setLocked(false))

  let last = Date.now()
  const timer = setInterval(() => {
    const now = Date.now()
    if (now - last > SLEPT_MS && !asleep) events.emit('resume')
    last = now
  }, TICK_MS)
  timer.unref()

  return { on: events.on }
}
