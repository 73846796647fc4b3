import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { guardLoopbackPort } from '#main/base/platform'
import { isRecord } from '#shared/base'
import { closeToOthers, PRIVATE_FOLDER } from '#shared/platform'
import { PhoneStepError } from '../../driver.ts'
import { startInBackground } from '../background.ts'
import type { SetUp } from './set-up.ts'

const CHECKS = 45
const CHECK_MS = 1000

/** The agent outlives the application, so its port stays closed to web pages for good. */
const NEVER = new Promise<never>(() => {})

const ask = (port: number, timeoutMs: number): Promise<Response> =>
  fetch(`http://127.0.0.1:${port}/tunnels`, { signal: AbortSignal.timeout(timeoutMs) })

const agentRuns = (port: number): Promise<boolean> =>
  ask(port, 1500).then(
    () => true,
    () => false,
  )

async function tunnelUp({ udid, tunnelPort }: SetUp): Promise<boolean> {
  try {
    const tunnels: unknown = await (await ask(tunnelPort, 2000)).json()
    if (!Array.isArray(tunnels)) return false
    return tunnels.some((tunnel) => isRecord(tunnel) && tunnel.udid === udid && tunnel.address && tunnel.rsdPort)
  } catch {
    return false
  }
}

/** One agent serves all phones; another profile or tool may have started it. */
async function startAgent({ dataDir, tools, state }: SetUp): Promise<void> {
  const records = join(dataDir, 'pair-records')
  await mkdir(records, { recursive: true, mode: PRIVATE_FOLDER })
  // The pair records hold the private keys by which phones trust this computer.
  closeToOthers(records)
  const args = ['tunnel', 'start', `--pair-record-path=${records}`, '--userspace']
  await state.change({ tunnelPid: await startInBackground(await tools.ensure('go-ios'), args, dataDir, 'tunnel') })
}

/** From iOS 17 on developer tools reach a phone only through a tunnel. */
export async function ensureTunnel(phone: SetUp): Promise<void> {
  guardLoopbackPort(phone.tunnelPort, NEVER)
  if (await tunnelUp(phone)) return
  phone.stage('поднимаю туннель iOS 17+')
  if (!(await agentRuns(phone.tunnelPort))) await startAgent(phone)
  for (let check = 0; check < CHECKS; check++) {
    if (await tunnelUp(phone)) return
    await phone.pause(CHECK_MS, phone.signal)
  }
  throw new PhoneStepError('Туннель к iPhone не поднялся. Разблокируйте телефон и повторите подключение')
}
