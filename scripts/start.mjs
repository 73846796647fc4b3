// `npm start`: sets up what is missing, then runs the application in the foreground.
import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { copyToRun, ensureBrowser, ensureBuild, ensureModules, root } from './setup.mjs'

// `killall node` is meant for the user's own servers. What ends this process would end the application.
if (process.platform === 'linux') process.title = 'YeltoCode'

let copy
try {
  await ensureModules()
  await ensureBrowser()
  await ensureBuild()
  copy = await copyToRun()
} catch (error) {
  console.error(error.message)
  process.exit(1)
}

// Beginners try it so when a program is missing. By now all are installed.
const { SUDO_USER: user = 'root' } = process.env
if (process.getuid?.() === 0 && user !== 'root') {
  const giveBack = `sudo chown -R ${user} "${root}"`
  console.error(
    `Через sudo агенты получают права администратора, а их файлы достаются root. Закройте YeltoCode, выполните ${giveBack} и запустите npm start без sudo`,
  )
}

const read = (file) => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return '' // only Linux has these files
  }
}
const unitOf = (pid) => read(`/proc/${pid}/cgroup`)
const unit = unitOf(process.pid)
const memoryKills = () => /^oom_kill .+/m.exec(read(`/sys/fs/cgroup${/^0::(.+)/m.exec(unit)?.[1]}/memory.events`))?.[0]
const killsAtStart = memoryKills()
/** systemd ends what is left of a unit in which the memory has run out. The application has left it, and goes on. */
const endsForMemory = () => memoryKills() !== killsAtStart && unitOf(application.pid) !== unit

const isWindows = process.platform === 'win32'
const application = spawn(process.execPath, [join(copy, 'main.js'), ...process.argv.slice(2)], {
  stdio: 'inherit',
  // In a session of its own it outlives this terminal, which is closed as no longer needed.
  detached: !isWindows,
})
process.on('SIGHUP', () => {})
for (const signal of ['SIGINT', 'SIGTERM']) {
  process.on(signal, () => {
    if (signal === 'SIGTERM' && endsForMemory()) return
    // On Windows this would end it by force. There it hears of Ctrl+C and of the closed console by itself.
    if (!isWindows) application.kill(signal)
  })
}
application.on('exit', (code, signal) => process.exit(signal ? 1 : code))
