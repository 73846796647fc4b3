import { expect, test } from 'vitest'
import { faultsOf, notAdded } from './check-imports.mjs'

test.each([
  ['pages/kit/ui/menu.tsx', "import { readFileSync } from 'node:fs'", 'needs Node'],
  ['pages/kit/ui/menu.tsx', "import { platform } from '#shared/platform'", 'needs Node'],
  ['shared/programs/settings/values.ts', "import { platform } from '#shared/platform'", 'needs Node'],
  ['pages/kit/ui/menu.tsx', "import type { Section } from '#pages/window/settings'", 'stands above pages/kit/ui'],
  ['pages/model/settings/store.ts', "const view = import('#pages/programs/terminal')", 'stands above'],
  ['main/base/platform/sounds.ts', "export {\n  runMain,\n} from '#main/app/start'", 'stands above main/base/platform'],
  ['daemon/terminals/flow.ts', "import '#main/base/platform'", 'is closed to daemon'],
  ['main/app/start/run.ts', "import { x } from '../platform/sounds.ts'", 'another subsystem'],
  [
    'pages/window/settings/view.tsx',
    "import { x } from '#pages/programs/terminal/pane'",
    'reaches into pages/programs/terminal',
  ],
  ['pages/window/settings/view.tsx', "import { x } from '#pages/programs/terminal/part'", 'pages/app only'],
  ['pages/window/settings/view.tsx', "import { fakeBridge } from '#bridge/testing'", 'tests only'],
  ['main/unlisted/index.ts', '', 'no place'],
  ['shared/base/queue.ts', "import type { Task } from '#shared/team/tasks'", 'stands above shared/base'],
  ['main/base/git/status.ts', "import type { Shell } from '#main/window/shell'", 'stands above main/base/git'],
  ['shared/team/unlisted/index.ts', '', 'no place'],
])('%s may not: %s', (file, source, fault) => {
  expect(faultsOf(file, source)).toEqual([expect.stringContaining(fault)])
})

test.each([
  ['pages/window/settings/view.tsx', "import { Button } from '#pages/kit/ui'"],
  ['pages/app/root/parts.ts', "import { part } from '#pages/programs/terminal/part'"],
  ['pages/kit/themes/themes.test.ts', "import { readFileSync } from 'node:fs'"],
  ['main/main.ts', "import { runMain } from '#main/app/start'"],
])('%s may: %s', (file, source) => {
  expect(faultsOf(file, source)).toEqual([])
})

test.each([
  ['const sleep = add(createSleep({ shell }))', 0],
  ['const sleep = add(\n  createSleep({ shell }),\n)', 0],
  ['const sleep = createSleep({ shell })', 1],
  ['  // add(createSleep({ shell }))', 1],
  ['add(createSleeper())', 1],
])('a subsystem that is wired as %j has %i faults', (wiring, count) => {
  expect(notAdded('main/programs/sleep/subsystem.ts', 'export function createSleep() {}', wiring)).toHaveLength(count)
})
