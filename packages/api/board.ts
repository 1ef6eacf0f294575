import type { BoardEdge, Camera, Point } from '#view/board';
import type { CardRole } from '#yarex4/types';

/** What `PATCH /api/board` takes: all that changed on the page's canvas since it was last saved. */
export interface BoardChange {
  /** The folder of the project that the page shows. */
  readonly directory: string;
  /** Its new name. */
  readonly project?: string;
  readonly view?: Camera;
  readonly positions?: readonly (Point & { readonly id: string })[];
  /** The objects that the page places itself from now on. */
  readonly release?: readonly string[];
  readonly addEdges?: readonly (Pick<BoardEdge, 'from' | 'to'> & { readonly label?: string })[];
  readonly removeEdgeIds?: readonly string[];
}

/** What `POST /api/cards` takes. */
export interface NewCard {
  /** Without one the card is a question. */
  readonly role?: CardRole;
  /** Without one the first line of the content is the title. */
  readonly title?: string;
  readonly content: string;
  readonly importance?: number;
  readonly parentId?: string;
  readonly position?: Point;
}

/** What `POST /api/cards/<id>/update` takes: the fields that change. */
export interface CardEdit
  extends Partial<Pick<NewCard, 'role' | 'title' | 'content' | 'importance'>> {
  /** The version that the page showed; a newer one is not overwritten. */
  readonly expectedVersion?: number;
}

/** What `POST /api/cards/<id>/parent` takes. */
export interface CardMove extends Pick<CardEdit, 'expectedVersion'> {
  /** Null takes the card from below another one. */
  readonly parentId?: string | null;
}
