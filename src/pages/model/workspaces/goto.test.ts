import { expect, it } from 'vitest'
import { openWindow, pane, workspace } from './testing.ts'

const saved = {
  workspaces: [
    workspace('main', [pane('m1'), pane('m2')]),
    workspace('own', [pane('o1'), pane('o2')]),
    workspace('far', [pane('f1'), pane('f2')]),
    workspace('old', [pane('z1'), pane('z2')], { archived: true }),
  ],
  activeWorkspaceId: 'main',
}

it.each<[string, string | undefined, string, string, { sent?: string; active?: string }]>([
  ['the main window to a pane of another workspace', undefined, 'far', 'f2', { active: 'far' }],
  ['the main window to a pane in a window of its own', undefined, 'own', 'o2', { sent: 'raise own' }],
  ['the main window to a pane in the archive', undefined, 'old', 'z2', { active: 'old' }],
  ['a window to one of its own panes', 'own', 'own', 'o2', {}],
  ['a window to a pane of the main window', 'own', 'main', 'm2', { sent: 'main window to m2' }],
  ['a window to a pane in the archive', 'own', 'old', 'z2', { sent: 'main window to z2' }],
  ['a window to a pane of another such window', 'far', 'own', 'o2', { sent: 'raise own' }],
])('%s', async (_, popout, workspaceId, paneId, { sent, active }) => {
  const window = await openWindow(saved, [], popout)
  window.get().setPoppedOut(popout === 'far' ? ['own', 'far'] : ['own'])
  window.get().gotoPane(workspaceId, paneId)
  expect([window.sent, window.shownWorkspaceId()]).toEqual([sent ? [sent] : [], active ?? popout ?? 'main'])
  // The window that shows the pane takes this over before anybody types there.
  expect(window.saves.at(-1)?.workspaces.find(({ id }) => id === workspaceId)?.activePaneId).toBe(paneId)
  expect(window.ws('old').archived).toBe(active !== 'old')
})
