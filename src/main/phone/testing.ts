import type { PhoneFrame } from '#shared/phone'
import type { AndroidDriver, IosDriver, PhoneDriver } from './driver.ts'

type FakeDriver<Os> = (Os extends 'android' ? AndroidDriver : IosDriver) & {
  /** What the driver was told to do, with the places and texts. */
  calls: string[]
  /** Sends a frame into the streams that run. */
  show(frame: PhoneFrame): void
  streams: { fps: number }[]
  /** Ends the connection as if by itself. */
  drop(): void
  /** The next connection takes this long, or fails. */
  connecting: () => Promise<void>
}

/** A phone of 1080 × 2400 that does at once whatever it is told. */
export function createFakeDriver<Os extends 'android' | 'ios'>(os: Os, id: string): FakeDriver<Os> {
  let connected = false
  const running = new Set<{ fps: number; onFrame(frame: PhoneFrame): void }>()
  const calls: string[] = []
  const does =
    (name: string) =>
    async (...args: unknown[]) => {
      calls.push([name, ...args.map((arg) => (typeof arg === 'object' ? JSON.stringify(arg) : arg))].join(' '))
    }
  const driver = {
    os,
    serials: {},
    calls,
    connecting: async () => {},
    info: () => ({ name: `Телефон ${id}` }),
    wirelessInfo: () => ({ ready: false }),
    link: () => (connected ? 'usb' : null),
    ready: () => connected,
    size: () => (connected ? { w: 1080, h: 2400 } : { w: 0, h: 0 }),
    async connect(prefer: string) {
      calls.push(`connect ${prefer}`)
      await driver.connecting()
      connected = true
    },
    async disconnect() {
      calls.push('disconnect')
      connected = false
    },
    drop() {
      connected = false
    },
    currentApp: async () => 'org.demo.app',
    async stream(onFrame: (frame: PhoneFrame) => void, { fps }: { fps: number }) {
      const stream = { fps, onFrame }
      running.add(stream)
      return () => void running.delete(stream)
    },
    get streams() {
      return [...running]
    },
    show(frame: PhoneFrame) {
      for (const { onFrame } of running) onFrame(frame)
    },
    // Where nothing answers, only the time limit ends the wait.
    wdaAlive: (timeoutMs: number) => new Promise((resolve) => setTimeout(resolve, timeoutMs, false)),
    enableWireless: async () => 'готово',
    screenshot: async () => ({ png: Buffer.from('png'), scale: 1 }),
    ...Object.fromEntries(
      ['tap', 'doubleTap', 'longPress', 'gesture', 'touch', 'scroll', 'text', 'key'].map((name) => [name, does(name)]),
    ),
  }
  return driver as unknown as FakeDriver<Os> & PhoneDriver
}
