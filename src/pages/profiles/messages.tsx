export function Messages({ notice, error }: { notice?: string; error: string }) {
  return (
    <>
      {notice && (
        <p className="profiles-notice" role="status">
          {notice}
        </p>
      )}
      {error && (
        <p className="profiles-error" role="alert">
          {error}
        </p>
      )}
    </>
  )
}
