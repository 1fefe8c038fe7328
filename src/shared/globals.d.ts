/**
 * The few globals that the host and the page both have. Only this folder's own check reads them;
 * everybody else sees the full declarations of the place they run in.
 */
declare class URL {
  constructor(url: string, base?: string);
  readonly protocol: string;
  readonly host: string;
  readonly hostname: string;
  readonly port: string;
  readonly origin: string;
  readonly pathname: string;
  readonly href: string;
  readonly search: string;
  readonly searchParams: { get(name: string): string | null };
}
