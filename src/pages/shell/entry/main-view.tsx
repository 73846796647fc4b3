import { useEffect, useState } from 'react'

export function MainView() {
  const [version, setVersion] = useState('')

  useEffect(() => {
    yelto.appVersion?.().then(setVersion)
  }, [])

  return (
    <main className="main-view">
      <h1>YeltoCode</h1>
      {version && <p>Версия {version}</p>}
    </main>
  )
}
