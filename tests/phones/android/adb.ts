import { execFile } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { SCRCPY_VERSION } from '#main/phone/tools'
import { freePort } from '../../free-port.ts'
import type { TestPhone } from './phone.ts'

const run = promisify(execFile)

/** The real adb with a server of its own, so that test runs never meet. The application finds it by `env`. */
export async function startAdb() {
  const home = mkdtempSync(join(tmpdir(), 'adb-'))
  const env = { ANDROID_ADB_SERVER_PORT: String(await freePort()) }
  const adb = async (...args: string[]): Promise<string> =>
    (await run('adb', args, { env: { ...process.env, ...env, HOME: home, TMPDIR: home } })).stdout
  await adb('start-server')
  return {
    env,
    run: adb,

    /** By name the phone looks like one on a cable, by number like one in the network. Answers its serial. */
    async plug(phone: TestPhone, link: 'usb' | 'wifi' = 'usb'): Promise<string> {
      const serial = `${link === 'usb' ? 'localhost' : '127.0.0.1'}:${phone.port}`
      phone.plugged = true
      // A phone whose connection was cut is still on adb's list.
      await adb('disconnect', serial).catch(() => {})
      await adb('connect', serial)
      return serial
    },

    /** adb forgets the phone, as it does one whose cable was pulled. */
    async unplug(phone: TestPhone): Promise<void> {
      await Promise.allSettled([
        adb('disconnect', `localhost:${phone.port}`),
        adb('disconnect', `127.0.0.1:${phone.port}`),
      ])
      phone.cut()
    },

    async stop(): Promise<void> {
      await adb('kill-server')
      rmSync(home, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/** The scrcpy server that the application would download; the phone takes any file for it. */
export function installScrcpy(profileData: string): void {
  const folder = join(profileData, 'tools/scrcpy')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'scrcpy-server.jar'), 'server')
  writeFileSync(join(folder, 'version.txt'), SCRCPY_VERSION)
}
