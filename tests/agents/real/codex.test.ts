import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type RealPanes, startPanes } from './panes.ts'
let panes: RealPanes
beforeEach(async () => {
 const hooks=process.env.HOOKS==='1'

  panes = await startPanes({ codexHooks: hooks })
  panes.write('.codex/config.toml', `model = "gpt-6-sol"
model_provider = "local"
check_for_update_on_startup = false
[model_providers.local]
name = "Local"
base_url = "${panes.model.url}"
wire_api = "responses"
request_max_retries = 0
stream_max_retries = 0
[projects."${panes.project}"]
trust_level = "trusted"
`)
})
afterEach(() => panes.close())
const show=(n:string)=>console.log(n+'\n'+panes.rows().map((r,i)=>i+'|'+r).filter(r=>/\|./.test(r)&&!/[⣿⠛⠿]/.test(r)).join('\n'))
const pause=(ms:number)=>new Promise(r=>setTimeout(r,ms))
test('explore', async () => {
  panes.spawn({ agent: 'codex', model:'gpt-6-sol', effort:'high', permissionMode:'default' })
  await panes.ready()
  const end=Date.now()+22000
  let n=0, np=0, last=''
  void (async()=>{ await panes.submit('думай 3; ответь 42'); await pause(4000); await panes.submit('думай 2; ответь 43');await pause(4000);await panes.submit('спроси ls'); await pause(2000); panes.press('\r')})()
  while(Date.now()<end){ await pause(10)
    for(;np<panes.posts.length;np++) console.log('POST',Date.now()%100000,panes.posts[np]!.type,panes.posts[np]!.event)
    for(;n<panes.statuses.length;n++) console.log('STATUS',Date.now()%100000,panes.statuses[n]!.status,panes.statuses[n]!.event)
    const t=panes.rows().slice(25).filter(Boolean).join('\n'); if(t!==last&&t.includes('›')){last=t;console.log('SCREEN',Date.now()%100000,t.replace(/─+/g,'──'))}
  }
})
