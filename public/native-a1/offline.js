// The Android shell runs this in the page. It brings the application with it, so a service worker of
// the browser version would only answer with older files.
;(async () => {
  if (
    !["/app/", "/app/index.html", "/app/sign-in"].includes(location.pathname) ||
    !navigator.serviceWorker
  )
    return
  try {
    const wasControlled = navigator.serviceWorker.controller !== null
    const registrations = await navigator.serviceWorker.getRegistrations()
    await Promise.all(registrations.map(registration => registration.unregister()))
    const names = await caches.keys().catch(() => [])
    const stale = names.filter(name => name.startsWith("morvi-app-"))
    await Promise.allSettled(stale.map(name => caches.delete(name)))
    if (wasControlled && registrations.length) location.reload()
  } catch {}
})()
