// `npm test`: everything that must hold before a change lands.
import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { ensureCompiler, installPrograms, root, TEST_SCREEN } from './setup.mjs'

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

const step = (title, command, ...args) => {
  const startedAt = Date.now()
  console.log(`\n— ${title}`)
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', shell: process.platform === 'win32' })
  if (status !== 0) {
    console.error(`${title}: failed`)
    process.exit(status || 1)
  }
  console.log(`${title}: ${Math.round((Date.now() - startedAt) / 1000)} s`)
}

/** Works while a step of the set-up goes on in a process of its own, whose failure ends the whole run. */
async function beside(setUp, work) {
  const script = `import { ${setUp} } from './scripts/setup.mjs'; ${setUp}()`
  const options = { cwd: root, stdio: 'inherit' }
  const ended = once(spawn(process.execPath, ['--input-type=module', '--eval', script], options), 'exit')
  try {
    return work()
  } finally {
    const [code] = await ended
    if (code !== 0) {
      console.error(`${setUp}: failed`) // its own words stand somewhere above
      process.exit(code || 1)
    }
  }
}

// The system installs one list of packages at a time, and the modules need these.
ensureCompiler()
// For most of that one core compiles SQLite.
const missing = await beside('ensureModules', () => installPrograms(JOURNEY_PROGRAMS))
await beside('ensureBuild', () => step('Format, lint, imports, types, dead code', 'npm', 'run', '--silent', 'check'))
step('Unit tests', 'npx', 'vitest', 'run', '--project', 'unit')
if (missing.length > 0) console.log(`\nJourneys: skipped. They need: ${missing.join(', ')}`)
else step('Journeys', 'npx', 'vitest', 'run', '--project', 'journeys')
