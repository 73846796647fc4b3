import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

interface Machine {
  run(command: string[], input?: string): Promise<{ status: number | null; stderr: string }>
  write(path: string, content: string, mode?: string): Promise<unknown>
}

export const SSHD = '/usr/sbin/sshd'
const KEYS = '/root/.ssh/authorized_keys'
const OPTIONS = [
  '-f',
  '/dev/null',
  '-h',
  '/etc/ssh/host',
  '-o',
  'PasswordAuthentication=no',
  '-o',
  'SetEnv=PATH=/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin',
]

/** Starts the SSH service of a test server, and answers how to log in. */
export async function startSsh({ run, write }: Machine) {
  const keys = mkdtempSync(join(tmpdir(), 'yelto-server-key-'))
  const key = join(keys, 'key')
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', key])
  const allow = (publicKey: string) =>
    run(['sh', '-c', `mkdir -p /root/.ssh && cat >> ${KEYS}`], `${publicKey.trim()}\n`)
  await allow(readFileSync(`${key}.pub`, 'utf8'))
  await write('/etc/passwd.more', 'sshd:x:990:65534::/run/sshd:/usr/sbin/nologin\n')
  const begin = `grep -q ^sshd: /etc/passwd || cat /etc/passwd.more >> /etc/passwd
    mkdir -p -m 755 /run/sshd && rm -f /etc/ssh/host && ssh-keygen -q -t ed25519 -N '' -f /etc/ssh/host &&
    ${SSHD} "$@"`
  const { status, stderr } = await run(['sh', '-c', begin, 'sh', ...OPTIONS])
  if (status !== 0) throw new Error(`sshd: ${stderr}`)
  return { keys, key, allow }
}
