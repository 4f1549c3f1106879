import { Button, Check, SelectField, Tag } from '../../controls/index.ts';
import { useStore } from '../../state/index.ts';
import { leastRole, NO_STAFF_DRAFT, resolveShopRoles, type Staff } from './drafts.ts';
import type { Organisation } from './organisation.ts';
import styles from './posts.module.css';

export interface PostsProps {
  readonly organisation: Organisation;
  readonly staff: Staff;
  readonly disabled: boolean;
}

/** All shops, with a member's own ticked, and the role in each. */
export function Posts({ organisation, staff, disabled }: PostsProps) {
  const { record, staffDrafts } = useStore(organisation.store);
  const { shops = [], roles = [] } = record ?? {};
  const draft = staffDrafts[staff.id] ?? NO_STAFF_DRAFT;
  const posts = resolveShopRoles(staff, draft);
  /** A role that the user may not see is still somebody's. */
  const offered = [...roles, ...staff.shops.map(({ role }) => role)].filter(
    ({ id }, index, all) => all.findIndex((role) => role.id === id) === index,
  );
  const assign = (shopId: string, roleId: string | null) =>
    organisation.changeStaff(staff.id, { posts: { ...draft.posts, [shopId]: roleId } });

  return (
    <ul className={styles.posts} aria-label={`${staff.name}的门店与角色`}>
      {shops.map(({ id, name }) => {
        const post = posts.find(({ shopId }) => shopId === id);
        return (
          <li key={id}>
            <Check
              checked={post !== undefined}
              disabled={disabled}
              onChange={(isTicked) => {
                const role = staff.shops.find((shop) => shop.id === id)?.role ?? leastRole(roles);
                if (role) assign(id, isTicked ? role.id : null);
              }}
            >
              {name}
            </Check>
            {post && (
              <>
                <SelectField
                  label={`${name}的角色`}
                  disabled={disabled}
                  value={post.roleId}
                  onChange={(event) => assign(id, event.target.value)}
                >
                  {offered.map((role) => (
                    <option key={role.id} value={role.id}>
                      {role.name}
                    </option>
                  ))}
                </SelectField>
                {post.isDefault ? (
                  <Tag tone="info">默认门店</Tag>
                ) : (
                  <Button
                    variant="ghost"
                    size="xs"
                    disabled={disabled}
                    onClick={() => organisation.changeStaff(staff.id, { defaultShopId: id })}
                  >
                    设为默认
                  </Button>
                )}
              </>
            )}
          </li>
        );
      })}
    </ul>
  );
}
