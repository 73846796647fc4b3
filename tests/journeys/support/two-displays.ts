import { spawn } from 'node:child_process'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { removeFolder } from '../../remove-folder.ts'
import { onScreen } from './screen.ts'

// A server whose graphics card has many outputs and no monitor; the server of the other journeys has only one output.
const CONFIGURATION = `
Section "ServerFlags"
  Option "DontVTSwitch" "true"
  Option "AutoAddDevices" "false"
  Option "AutoEnableDevices" "false"
  Option "AutoAddGPU" "false"
EndSection
Section "Device"
  Identifier "card"
  Driver "dummy"
  VideoRam 256000
EndSection
Section "Screen"
  Identifier "screen"
  Device "card"
  DefaultDepth 24
EndSection
`

/** The server writes its number to descriptor 3. */
export function spawnServerWithOutputs() {
  const folder = mkdtempSync(join(tmpdir(), 'two-displays-'))
  const file = join(folder, 'xorg.conf')
  writeFileSync(file, CONFIGURATION)
  const places = ['-config', file, '-logfile', join(folder, 'xorg.log')]
  const server = spawn(
    'Xorg',
    ['-displayfd', '3', ...places, '-noreset', '-novtswitch', '-sharevts', '-nolisten', 'tcp'],
    {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    },
  )
  server.once('exit', () => removeFolder(folder))
  return server
}

/** Puts displays of these sizes side by side, from the left. */
export async function placeDisplays(name: string, sizes: readonly string[]): Promise<void> {
  let left = 0
  for (const [output, size] of sizes.entries()) {
    const [width = 0, height = 0] = size.split('x').map(Number)
    const mode = `test${output}`
    // The clock and the blanks round the picture matter to no monitor here.
    const across = [width, width + 40, width + 80, width + 160].map(String)
    const down = [height, height + 3, height + 6, height + 20].map(String)
    await onScreen(name, 'xrandr', '--newmode', mode, '60', ...across, ...down)
    await onScreen(name, 'xrandr', '--addmode', `DUMMY${output}`, mode)
    await onScreen(name, 'xrandr', '--output', `DUMMY${output}`, '--mode', mode, '--pos', `${left}x0`)
    left += width
  }
  // The server finds out that its outputs are in use when somebody asks for all of them.
  await onScreen(name, 'xrandr')
}
