import { browser } from './browser.ts'
import { chats } from './chats.ts'
import { community } from './community.ts'
import { conversations } from './conversations.ts'
import { desktop } from './desktop.ts'
import { devices } from './devices.ts'
import { files } from './files.ts'
import { git } from './git.ts'
import { harness } from './harness.ts'
import { library } from './library.ts'
import { limits } from './limits.ts'
import { network } from './network.ts'
import { ownAgent } from './own-agent.ts'
import { stored } from './stored.ts'
import { tasks } from './tasks.ts'
import { teammates } from './teammates.ts'
import { terminals } from './terminals.ts'
import { voice } from './voice.ts'

/** Every member of the page's object. Main process, bridge script and types are all checked against it. */
export const bridgeTable = {
  ...terminals,
  ...stored,
  ...desktop,
  ...harness,
  ...conversations,
  ...chats,
  ...ownAgent,
  ...limits,
  ...browser,
  ...tasks,
  ...git,
  ...teammates,
  ...library,
  ...network,
  ...voice,
  ...files,
  ...devices,
  ...community,
}
