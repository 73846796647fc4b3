import { spawnSync } from 'node:child_process'
import { type IPty, spawn } from 'node-pty'
import { type Line, SIZE, type Subject } from './subject.ts'

function lineOf(pty: IPty): Line {
  let listener = (_data: string) => {}
  pty.onData((data) => listener(data))
  return {
    write: (data) => pty.write(data),
    onData: (next) => {
      listener = next
    },
  }
}

/** A pseudo-terminal with nothing behind it. */
export function startBare(): Subject {
  const open: IPty[] = []
  return {
    name: 'bare pseudo-terminal',
    open(command) {
      const pty = spawn('/bin/sh', ['-c', command], SIZE)
      open.push(pty)
      return lineOf(pty)
    },
    async close() {
      for (const pty of open) pty.kill()
    },
  }
}

/** A server of its own, with one client for each session; undefined where tmux is not installed. */
export function startTmux(): Subject | undefined {
  if (spawnSync('tmux', ['-V']).status !== 0) return
  const server = ['-L', `bench-${process.pid}`, '-f', '/dev/null']
  const { TMUX: _, ...env } = process.env
  return {
    name: 'tmux',
    open: (command) =>
      lineOf(
        spawn('tmux', [...server, 'set', '-g', 'status', 'off', ';', 'new-session', command], {
          ...SIZE,
          name: 'xterm-256color',
          env: { ...env, LANG: 'C.UTF-8' },
        }),
      ),
    async close() {
      spawnSync('tmux', [...server, 'kill-server'])
    },
  }
}
