export { AddAgentButton, PaneAddButton } from './add/add-buttons.tsx'
export { useLaptopEngine } from './add/engine-pane.ts'
export { openAgentPane, openBrowserPane, openPane } from './add/open-panes.ts'

export { LaunchGrid } from './launch/launch-grid.tsx'

export { AgentPullButton } from './pull/pull-button.tsx'
export { AgentPullPins } from './pull/pull-pins.tsx'
export { launchAgentBatch } from './pull/queue.ts'
