import { execFile } from 'node:child_process'

/** Only root can run a program as somebody else. */
export const isRoot = process.getuid?.() === 0
export const ANOTHER_PERSON = 12_345

/** What a service on this machine first answers to these words when the user with this number says them. */
export const answerTo = (uid: number, words: string, port: number, host = '127.0.0.1'): Promise<string> =>
  new Promise((resolve) => {
    const script = `exec 3<>/dev/tcp/${host}/${port}; printf "$1" >&3; dd bs=4096 count=1 <&3`
    // A connection that was cut makes `dd` fail.
    execFile('bash', ['-c', script, 'bash', words], { uid, cwd: '/' }, (_error, stdout) => resolve(stdout))
  })
