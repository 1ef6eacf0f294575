import { failure } from '#base/failure';

/** The service; one that this version does not have yet is refused by its `name`. */
export function present<Service>(service: Service | null | undefined, name: string): Service {
  if (service) return service;
  throw failure('E_ABSENT', `${name}在这个版本中还不可用。`, { status: 501 });
}
