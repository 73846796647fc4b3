import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { userInfo } from 'node:os'
import { promisify } from 'node:util'
import { sha256 } from '#shared/platform'

const READ_MS = 5000

/** What the system itself calls this computer. */
async function machineId(): Promise<string> {
  if (process.platform === 'linux')
    return readFile('/etc/machine-id', 'utf8').catch(() => readFile('/var/lib/dbus/machine-id', 'utf8'))
  const [program, ...args] =
    process.platform === 'win32'
      ? ['reg.exe', 'query', 'HKLM\\SOFTWARE\\Microsoft\\Cryptography', '/v', 'MachineGuid']
      : ['ioreg', '-rd1', '-c', 'IOPlatformExpertDevice']
  const { stdout } = await promisify(execFile)(program!, args, { timeout: READ_MS, windowsHide: true })
  return /[\dA-F]{8}(?:-[\dA-F]{4}){3}-[\dA-F]{12}/i.exec(stdout)![0]
}

let known: Promise<string> | undefined

/** One id for all profiles of one user on one computer; it tells neither of the two. */
export function deviceId(): Promise<string> {
  known ??= machineId()
    .then((id) => sha256(`yeltocode\n${id.trim()}\n${userInfo().username}`))
    .catch((error) => {
      console.error('[account] устройство не определено:', error.message)
      // The machine may only have been busy.
      known = undefined
      return 'unknown'
    })
  return known
}
