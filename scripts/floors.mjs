// Who may import whom. `check-imports.mjs` holds every file of src/ against this.

/** The other folders of src/ whose code a process may use. */
export const MAY_USE = {
  shared: [],
  bridge: ['shared'],
  desktop: ['shared', 'bridge'],
  daemon: ['shared'],
  main: ['shared', 'bridge', 'desktop', 'daemon'],
  pages: ['shared', 'bridge'],
}

/** Subsystems of `shared` that need Node, and so never reach a page. */
export const NODE_ONLY = ['shared/platform', 'shared/canon']

/** The subsystems of a process, lowest first: each imports only those before it, types included. */
export const FLOORS = {
  main: [
    'subsystem',
    'platform',
    'git',
    'files',
    'sessions',
    'conversations',
    'engines',
    'memory',
    'chats',
    'shell',
    'stored',
    'terminals',
    'network',
    'harness',
    'handoffs',
    'continuation',
    'sleep',
    'copies',
    'threads',
    'browser',
    'control',
    'notices',
    'updates',
    'usage',
    'statistics',
    'app',
  ],
  pages: [
    // The kit: controls, icons and themes, which know nothing of the application's state.
    'kit/system',
    'kit/format',
    'kit/icons',
    'kit/themes',
    'kit/ui',
    'kit/hotkeys',
    'kit/links',
    // The page of dialog windows, which has the kit and nothing else.
    'dialog',
    // The model: the state that several features share.
    'model/settings',
    'model/modes',
    'model/layout',
    'model/records',
    'model/pane-runtime',
    'model/workspaces',
    'model/browser',
    'model/statuses',
    'model/chats',
    'model/extensions',
    'model/parts',
    'model/panes',
    'model/actions',
    // Features.
    'terminal',
    'profiles',
    'notices',
    'network',
    'conversations',
    'harness',
    'media',
    'files',
    'git',
    'achievements',
    'workspaces',
    'dashboard',
    'chats',
    'palette',
    'settings',
    'browser',
    'community',
    'games',
    'own-agent',
    'screenshots',
    // The application, which puts the features' parts together.
    'app/control',
    'app/root',
    'app/entry',
  ],
}
