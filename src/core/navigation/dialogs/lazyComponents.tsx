/** Screens and dialogs that load when they are first needed, or while the browser is idle. */
import {
  type ComponentType,
  type FunctionComponent,
  type ReactNode,
  use,
  useEffect,
  useReducer,
  useState,
} from "react"
import { LazyBoundary } from "#model/i18n/LazyBoundary.tsx"
import { createStateStore } from "#model/store/stateStore.ts"
import { useStateStore } from "#model/store/useOutlineStore.ts"
import { HeldKeys } from "./HeldKeys.tsx"

// Preloading

type Loader = () => Promise<unknown>

const preloads: Loader[] = []
let isPreloading = false
const preloading = createStateStore({ hasBegun: false })

/** Whether the browser has time for components that nobody waits for. */
export const useHasPreloadingBegun = (): boolean =>
  useStateStore(preloading, ({ hasBegun }) => hasBegun)

export const registerPreload = (load: Loader): void => {
  preloads.push(load)
}

const runPreloads = () => {
  for (const load of preloads) {
    // A screen that fails to load here is loaded again when it is opened, and shows the failure then.
    void Promise.resolve()
      .then(load)
      .catch(() => {})
  }
  preloading.setState({ hasBegun: true })
}

/** Called once the first note is on the screen. */
export const startPreloading = (): void => {
  if (isPreloading) return
  isPreloading = true
  if (typeof requestIdleCallback === "function") requestIdleCallback(runPreloads, { timeout: 5000 })
  else setTimeout(runPreloads, 2000)
}

// Lazy components

interface LazyModule<Props> {
  /** All callers get the same promise. */
  readonly load: () => Promise<ComponentType<Props>>
  /** Once a promise has failed, the next call of `load` tries again. */
  readonly forgetFailure: (promise: Promise<ComponentType<Props>>) => Promise<void>
  readonly preload: () => Promise<void>
  readonly loaded: () => ComponentType<Props> | null
  heldText: string
}

interface LazyOptions {
  /** The module loads only when it is opened, since many people never open it. */
  readonly onDemand?: boolean
}

const lazyModule = <Props,>(
  loader: () => Promise<ComponentType<Props>>,
  { onDemand = false }: LazyOptions = {},
): LazyModule<Props> => {
  let pending: Promise<ComponentType<Props>> | null = null
  let component: ComponentType<Props> | null = null
  const load = () => {
    pending ??= loader()
    return pending
  }
  const forgetFailure = async (promise: Promise<ComponentType<Props>>) => {
    try {
      component = await promise
      // React reads these. Otherwise it would show the fallback first, and leave that for 300 ms.
      Object.assign(promise, { status: "fulfilled", value: component })
    } catch {
      if (pending === promise) pending = null
    }
  }
  const preload = () => forgetFailure(load())
  if (!onDemand) registerPreload(preload)
  return { load, forgetFailure, preload, loaded: () => component, heldText: "" }
}

interface AwaitedProps<Props> {
  readonly component: Promise<ComponentType<Props>>
  readonly props: Props
}

const Awaited = <Props,>({ component, props }: AwaitedProps<Props>) => {
  const Component = use(component)
  // JSX can't express that a component's props may be anything.
  return <Component {...(props as Props & object)} />
}

type Fallback<Props> = ReactNode | ((props: Props) => ReactNode)

/**
 * React may draw a view several times before it is on the screen, and every time it must meet the same
 * failure, or it would load for ever. So only a view on the screen forgets a failure.
 */
const lazyView =
  <Props,>(
    { load, forgetFailure }: LazyModule<Props>,
    fallback?: Fallback<Props>,
    isFloating = false,
  ) =>
  (props: Props) => {
    const [, drawAgain] = useReducer((count: number) => count + 1, 0)
    const component = load()
    useEffect(() => void forgetFailure(component), [component])
    return (
      <LazyBoundary
        drawAgain={drawAgain}
        fallback={typeof fallback === "function" ? fallback(props) : fallback}
        isFloating={isFloating}
      >
        <Awaited component={component} props={props} />
      </LazyBoundary>
    )
  }

export const lazyComponent = <Props,>(
  loader: () => Promise<ComponentType<Props>>,
  fallback?: ReactNode,
  options?: LazyOptions,
): ComponentType<Props> => lazyView(lazyModule(loader, options), fallback)

interface TypedOption {
  /** The component takes typed text as soon as it is opened. Keys are held until it has loaded. */
  readonly typed?: boolean
}

/**
 * A component that is drawn at once if its module has loaded before, without a flash of the fallback.
 * With `after`, it loads unasked once something more important has arrived.
 */
export const lazyComponentKeepLoaded = <Props,>(
  loader: () => Promise<ComponentType<Props>>,
  fallback?: Fallback<Props>,
  { after, typed = false }: TypedOption & { readonly after?: Promise<unknown> } = {},
): FunctionComponent<Props> => {
  const module = lazyModule(loader)
  void after?.then(module.preload)
  const View = lazyView(module, fallback)
  return props => {
    // Never changed later on, since React would draw the component anew and lose its state.
    const [Shown, setShown] = useState(() => module.loaded() ?? (typed ? null : View))
    if (Shown) return <Shown {...(props as Props & object)} />
    return <HeldKeys module={module} show={() => setShown(() => module.loaded() ?? View)} />
  }
}

/** A component that loads when it is first opened. It stays from then on, so that a dialog can fade out. */
export const lazyWhenOpened = <Props,>(
  loader: () => Promise<ComponentType<Props>>,
  useIsOpen: () => boolean,
  { typed = false, close }: TypedOption & { readonly close?: () => void } = {},
): ComponentType<Props> => {
  const module = lazyModule(loader)
  const View = lazyView(module, null, true)
  return props => {
    const isOpen = useIsOpen()
    const [Shown, setShown] = useState<ComponentType<Props> | null>(null)
    const show = () => setShown(() => module.loaded() ?? View)
    if (Shown) return <Shown {...(props as Props & object)} />
    if (!isOpen) return null
    if (typed && !module.loaded())
      return <HeldKeys isDialog module={module} show={show} close={close} />
    show()
    return null
  }
}

/** How long after a failure `lazyInBackground` tries again. */
const quietRetryDelay = 5000

/**
 * A component that shows without being opened. Nobody waits for it, so a failure is silent, and it
 * loads again until the server answers.
 */
export const lazyInBackground = <Props,>(
  loader: () => Promise<ComponentType<Props>>,
  useIsWanted = useHasPreloadingBegun,
): ComponentType<Props> => {
  const { preload, loaded } = lazyModule(loader)
  return props => {
    const isWanted = useIsWanted()
    const [Loaded, setLoaded] = useState(loaded)
    useEffect(() => {
      if (!isWanted || Loaded) return
      let timer: ReturnType<typeof setTimeout> | undefined
      let isGone = false
      const tryLoading = async () => {
        await preload()
        if (isGone) return
        if (loaded()) setLoaded(loaded)
        else timer = setTimeout(tryLoading, quietRetryDelay)
      }
      void tryLoading()
      return () => {
        isGone = true
        clearTimeout(timer)
      }
    }, [isWanted, Loaded])
    return Loaded && <Loaded {...(props as Props & object)} />
  }
}

/**
 * The screen of a route. The router waits for `preload` before it shows the screen. A lazy component of
 * the router's own would reload the page when a module is missing, and lose unsaved changes.
 */
export const lazyRoute = <Name extends string>(
  loader: () => Promise<{ readonly [Export in Name]: ComponentType }>,
  exportName: Name,
): (() => ReactNode) & { readonly preload: () => Promise<void> } => {
  const module = lazyModule(async () => (await loader())[exportName])
  const View = lazyView(module)
  return Object.assign(() => <View />, { preload: module.preload })
}
