import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type RealPanes, startPanes } from './panes.ts'
let panes: RealPanes
beforeEach(async () => {
  panes = await startPanes()
  panes.write('.config/opencode/opencode.json', JSON.stringify({autoupdate:false,share:'disabled',model:'local/first',permission:{bash:'ask'},provider:{local:{npm:'@ai-sdk/openai-compatible',name:'Local',options:{baseURL:panes.model.url,apiKey:'x'},models:{first:{name:'First'},second:{name:'Second'}}}}}))
})
afterEach(() => panes.close())
const show=(n:string)=>console.log(n+'\n'+panes.rows().map((r,i)=>i+'|'+r).filter(r=>/\|./.test(r)&&!/[⣿⠛⠿]/.test(r)).join('\n'))
const pause=(ms:number)=>new Promise(r=>setTimeout(r,ms))
test('explore', async () => {
  panes.spawn({ agent: 'custom', engineId:'opencode', customCommand:'opencode', model:'local/second', permissionMode:'default', agentSessionId:'ses_d4edd229effeUpCpmlBlFeP6hS' })
  await pause(5000); show('5s')
  console.log(await panes.ready())
  show('ready')
  console.log(await panes.submit('раз\nдва\nтри\nчетыре\nпять; думай 3; ответь 42'))
  await pause(1500); show('work'); await pause(5000); show('done')
  await panes.submit('спроси touch x'); await pause(3000); show('ask'); panes.press('\r'); await pause(3000)
  await panes.submit('упади 1'); await pause(4000); show('fail')
  await panes.submit('лимит 1'); await pause(4000); show('limit')
  panes.press('\x1b');panes.press('\x1b'); await pause(1000); show('limit esc')
  console.log(JSON.stringify(panes.statuses,null,1), panes.posts, panes.commands, panes.model.requests)
})
