const ROWS = 100_000;
/** Statistics of smaller tables say nothing of what they will be. */
export const MEASURABLE_ROWS = 1000;

/** How many rows have the same value in a column. In one that isn't named here it is a handful. */
const ROWS_OF_VALUE: Readonly<Record<string, number>> = {
  id: 1,
  tenant_id: ROWS,
  is_deleted: ROWS,
  is_latest: ROWS,
  partner_type: ROWS / 2,
  shop_id: ROWS / 3,
  status: ROWS / 3,
  asset_type: ROWS / 3,
  category_id: ROWS / 30,
};

const ROWS_OF_KEY_COLUMN = Object.entries(ROWS_OF_VALUE)
  .map(([column, rows]) => `when '${column}' then ${Math.round(rows)}`)
  .join(' ');

/**
 * Gives SQLite the statistics of an ordinary shop where its own are missing or come from a few rows. Otherwise it takes
 * the tenant, which all rows share, for as good a key as a product, and walks through whole tables once they have
 * grown. A single index without statistics is enough for that, so this runs after the last index is made, and again
 * after an ANALYZE.
 */
export const DEFAULT_STATISTICS_SQL = `
  analyze sqlite_schema; -- Makes the table of the statistics.
  delete from sqlite_stat1 where tbl in (
    select tbl from sqlite_stat1 group by tbl having max(cast(stat as integer)) < ${MEASURABLE_ROWS}
  );
  insert into sqlite_stat1 (tbl, idx, stat)
  select tbl, idx, '${ROWS} ' || group_concat(sharing, ' ' order by seqno)
  from (
    select i.tbl_name as tbl, i.name as idx, key.seqno,
      min(case key.name ${ROWS_OF_KEY_COLUMN} else 5 end) over (partition by i.name order by key.seqno) as sharing
    from sqlite_schema i, pragma_index_list(i.tbl_name) list, pragma_index_info(i.name) key
    where i.type = 'index' and list.name = i.name and not list.partial
      and not exists (select 1 from sqlite_stat1 where idx = i.name)
  )
  group by idx;
  analyze sqlite_schema; -- Has SQLite read it.
`;
