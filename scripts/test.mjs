// `npm test`: everything that must hold before a change lands.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { constants, cpus, getPriority, setPriority } from 'node:os'
import { ensureBuild, ensureCompiler, ensureModules, installPrograms, root, TEST_SCREEN, together } from './setup.mjs'

const JOURNEY_PROGRAMS = [
  ...TEST_SCREEN,
  { programs: ['xdg-open'], debian: 'xdg-utils' },
  { programs: ['xdotool'], debian: 'xdotool' },
  { programs: ['xprop'], debian: 'x11-utils' },
  { programs: ['xmessage'], debian: 'x11-utils' },
  { programs: ['xclip'], debian: 'xclip' },
  { programs: ['Xorg'], debian: ['xserver-xorg-core', 'xserver-xorg-video-dummy'] },
  { programs: ['xrandr'], debian: 'x11-xserver-utils' },
  { programs: ['tesseract'], debian: ['tesseract-ocr', 'tesseract-ocr-rus'] },
  { programs: ['dbus-daemon'], debian: 'dbus' },
  { programs: ['gnome-keyring-daemon'], debian: 'gnome-keyring' },
  { programs: ['secret-tool'], debian: 'libsecret-tools' },
  { programs: ['ps'], debian: 'procps' },
  { programs: ['microsocks'], debian: 'microsocks' },
  { programs: ['curl'], debian: 'curl' },
  { programs: ['git'], debian: 'git' },
  { programs: ['ssh'], debian: 'openssh-client' },
  { programs: ['python3'], debian: 'python3' },
  { programs: ['ip'], debian: 'iproute2' },
  { programs: ['espeak-ng'], debian: 'espeak-ng' },
  { programs: ['pulseaudio'], debian: 'pulseaudio' },
  { programs: ['pactl'], debian: 'pulseaudio-utils' },
  { programs: ['adb'], debian: 'adb' },
  { programs: ['ffmpeg'], debian: 'ffmpeg' },
]

/** The milliseconds that all cores together have rested. */
const restedMs = () => cpus().reduce((sum, { times }) => sum + times.idle, 0)

async function step(title, command, args, { isBehind = false } = {}) {
  const startedAt = Date.now()
  const restedBefore = restedMs()
  console.log(`\n— ${title}`)
  const program = spawn(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (isBehind) setPriority(program.pid, Math.max(getPriority(), constants.priority.PRIORITY_BELOW_NORMAL))
  const [code] = await once(program, 'exit')
  if (code !== 0) throw new Error(`${title}: failed`)
  const ms = Date.now() - startedAt
  // What takes long while all cores are busy gets shorter by less work only, and not by doing more at once.
  const rest = Math.round((100 * (restedMs() - restedBefore)) / (ms * cpus().length))
  console.log(`${title}: ${Math.round(ms / 1000)} s, cores at rest: ${rest} %`)
}

const vitest = (title, args, options) => step(title, 'npx', ['vitest', 'run', '--project', ...args], options)

try {
  // The system installs one list of packages at a time, and the modules need these.
  await ensureCompiler()
  const [missing] = await together(installPrograms(JOURNEY_PROGRAMS), ensureModules())
  // Compiling keeps one core busy for as long as these keep all others. They need nothing of what is compiled or built, and
  // must not hold it up.
  await together(
    ensureBuild(),
    step('Format, lint, imports, types, dead code', 'npm', ['run', '--silent', 'check'], { isBehind: true }),
    vitest('Unit tests of the pages', ['unit', 'src/pages/'], { isBehind: true }),
  )
  await vitest('Unit tests', ['unit', '--exclude', 'src/pages/**'])
  if (missing.length > 0) console.log(`\nJourneys: skipped. They need: ${missing.join(', ')}`)
  else await vitest('Journeys', ['journeys'])
} catch (error) {
  console.error(error.message)
  process.exitCode = 1
}
