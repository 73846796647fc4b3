import { list, record } from '../arguments.ts'
import { event, message, request } from '../members.ts'

export const terminals = {
  ptySpawn: message('pty:spawn', list('options')),
  ptySpawnBackground: message('pty:spawnBackground', list('options')),
  ptyInput: message('pty:input', record('paneId', 'data', 'binary')),
  ptyResize: message('pty:resize', record('paneId', 'cols', 'rows')),
  ptyKill: message('pty:kill', record('paneId')),
  ptyHas: request('pty:has', list('paneId')),
  ptyInputEmpty: request('pty:inputEmpty', list('paneId')),
  ptyBuffer: request('pty:buffer', list('paneId')),
  ptySnapshot: request('pty:snapshot', list('paneId')),
  ptyWatch: message('pty:watch', list('paneId')),
  ptyUnwatch: message('pty:unwatch', list('paneId')),
  ptyAck: message('pty:ack', record('paneId', 'seq')),
  onPtyData: event('pty:data'),
  onPtyExit: event('pty:exit'),
  onPtyActivity: event('pty:activity', 1, 'pty:activity:watch'),

  markPaneFresh: message('pane:fresh', list('paneId')),
  onPaneFresh: event('pane:fresh'),
  reportShownPanes: message('pane:shown', list('paneIds')),
  onPaneSleep: event('pane:sleep'),
  paneSubmit: request('pane:submit', list('paneId', 'text')),
  paneAwaitReady: request('pane:awaitReady', list('paneId')),
  paneIsAsleep: request('pane:isAsleep', list('paneId')),
  lastResponse: request('pane:lastResponse', list('paneId')),

  scrollbackLoad: request('scrollback:load', list('paneId')),
  scrollbackDelete: message('scrollback:delete', list('paneId')),

  termDebug: message('term:debug', list('payload')),

  onControlInvoke: event('control:invoke'),
  controlRespond: message('control:response', record('id', 'result', 'error')),
}
